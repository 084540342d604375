import type { FileChange, ProjectSnapshot } from './records'

/** The changes of a project, and which of them need nobody's approval. */
export interface ChangeSet {
  id: string
  root: string
  expectedPaths: string[]
  changes: FileChange[]
  createdAt: string
}

/** A change that may hide something: what others wrote that the project now runs, or a test that fails no more. */
export interface DriftItem {
  path: string
  kind: keyof typeof details
  detail: string
}

const details = {
  lockfile: 'Lockfile changed without being declared; supply-chain change ships with the diff.',
  'new-dependency': 'Dependency manifest changed without being declared.',
  'test-change': 'Test file changed; review the before/after diff to confirm it is not hiding a failure.',
}

const lockfiles =
  /^(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|bun\.lockb?|Cargo\.lock|poetry\.lock|Gemfile\.lock|composer\.lock|go\.sum)$/
const manifests =
  /^(?:package\.json|pyproject\.toml|Cargo\.toml|go\.mod|pom\.xml|build\.gradle|Gemfile|mix\.exs|requirements\.txt)$/

function changeKind(path: string): 'lockfile' | 'new-dependency' | 'untracked' {
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (lockfiles.test(name)) return 'lockfile'
  return manifests.test(name) ? 'new-dependency' : 'untracked'
}

const normalized = (path: string) =>
  path
    .split('/')
    .filter((part) => part && part !== '.')
    .join('/')

const item = (path: string, kind: DriftItem['kind']): DriftItem => ({ path, kind, detail: details[kind] })

/** Sorts changes into those that were to be expected and those that somebody has to approve. */
export function changeSetOf(
  root: string,
  changes: FileChange[],
  approvedPaths: readonly string[] = [],
): { changeSet: ChangeSet; drift: DriftItem[] } {
  const approved = new Set(approvedPaths.map(normalized))
  const expectedPaths: string[] = []
  const drift: DriftItem[] = []
  for (const { path } of changes) {
    const kind = changeKind(path)
    if (kind === 'untracked' || approved.has(normalized(path))) expectedPaths.push(normalized(path))
    else drift.push(item(path, kind))
  }
  const createdAt = new Date().toISOString()
  return { changeSet: { id: 'current-change-set', root, expectedPaths, changes, createdAt }, drift }
}

export function testDrift(
  { files }: ProjectSnapshot,
  changes: readonly FileChange[],
  approvedTestPaths: readonly string[],
): DriftItem[] {
  const tests = new Set(files.flatMap(({ path, test }) => (test ? [path] : [])))
  return changes.flatMap(({ path }) =>
    tests.has(path) && !approvedTestPaths.includes(path) ? [item(path, 'test-change')] : [],
  )
}
