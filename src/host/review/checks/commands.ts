/*
 * Finds the commands by which a project checks its types and runs its tests. A package.json
 * decides alone where there is one: its scripts are run by the package manager whose lock file
 * lies beside it. Otherwise the first known manifest of another language gives the commands.
 * Nothing is started here; callers get program and arguments apart, to be run in the project's
 * root.
 */
import { join } from 'node:path'
import { recordOf, textOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { isThere, readIfThere } from '../../read-if-there'

export type CheckKind = 'typecheck' | 'test'

/** A program that the project has for a check, as its users would start it. */
export interface CheckCommand {
  kind: CheckKind
  title: string
  command: string
  args: string[]
}

const titles: Record<CheckKind, string> = { typecheck: 'Type check', test: 'Tests' }

/** What the tools of other languages are told; the first file that is there decides. */
const byManifest: { file: string; commands: Partial<Record<CheckKind, string[]>> }[] = [
  { file: 'Cargo.toml', commands: { typecheck: ['cargo', 'check'], test: ['cargo', 'test'] } },
  { file: 'go.mod', commands: { typecheck: ['go', 'vet', './...'], test: ['go', 'test', './...'] } },
  { file: 'pom.xml', commands: { typecheck: ['mvn', '-q', 'compile'], test: ['mvn', '-q', 'test'] } },
  { file: 'pytest.ini', commands: { test: ['python3', '-m', 'pytest', '-q'] } },
  { file: 'pyproject.toml', commands: { test: ['python3', '-m', 'pytest', '-q'] } },
]

/**
 * The order counts: where several lock files lie, the first one listed here names the manager.
 */
const packageManagers: Record<string, string> = {
  'pnpm-lock.yaml': 'pnpm',
  'yarn.lock': 'yarn',
  'bun.lock': 'bun',
  'bun.lockb': 'bun',
}

/** The checks that a project has; one that it lacks gives none. */
export async function checkCommands(root: string, kinds: readonly CheckKind[]): Promise<CheckCommand[]> {
  const manifest = await readIfThere(join(root, 'package.json'))
  // A package.json without fitting scripts still keeps the manifests of other languages from being
  // looked at.
  const found = manifest === null ? await otherCommands(root) : await scriptCommands(root, manifest)
  // The answer follows the order of `kinds`, and a kind without a command drops out.
  return kinds.flatMap((kind) => {
    const [command, ...args] = found[kind] ?? []
    return command ? [{ kind, title: titles[kind], command, args }] : []
  })
}

async function scriptCommands(root: string, manifest: string): Promise<Partial<Record<CheckKind, string[]>>> {
  const scripts = recordOf(recordOf(tryJson(manifest)).scripts)
  const locks = await Promise.all(Object.keys(packageManagers).map((lock) => isThere(join(root, lock))))
  // With yarn.lock alone, `locks` is false, true, false, false, so index 1 gives yarn. With no
  // lock file indexOf gives -1, nothing stands there, and npm is taken.
  const manager = Object.values(packageManagers)[locks.indexOf(true)] ?? 'npm'
  const typecheck = ['typecheck', 'type-check', 'check-types', 'check:types', 'types', 'tsc'].find(
    (name) => scripts[name],
  )
  // Relative to the root, so the command works only when it is started there.
  const compiler = join('node_modules', 'typescript', 'bin', 'tsc')
  const hasCompiler = (await isThere(join(root, 'tsconfig.json'))) && (await isThere(join(root, compiler)))
  const test = textOf(scripts.test)
  return {
    ...(typecheck
      ? { typecheck: [manager, 'run', typecheck] }
      : hasCompiler && { typecheck: ['node', compiler, '--noEmit'] }),
    // What a new package begins with is no test.
    ...(test && !test.includes('no test specified') && { test: [manager, 'run', 'test'] }),
  }
}

async function otherCommands(root: string): Promise<Partial<Record<CheckKind, string[]>>> {
  // One manifest answers for all kinds: beside a pytest.ini, a pyproject.toml is not asked, and a
  // type check is then missing.
  for (const { file, commands } of byManifest) if (await isThere(join(root, file))) return commands
  return {}
}
