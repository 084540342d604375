import { partAround } from './parts'
import { folderOf, resolved, within } from './paths'

export interface Crate {
  /** The name under which other crates import it. */
  name: string
  /** The file that an import of the crate means. */
  root: string
}

const known = new WeakMap<ReadonlyMap<string, string>, ReadonlyMap<string, Crate>>()

/** The crates of a project, by their folders. */
export function cratesIn(settings: ReadonlyMap<string, string>): ReadonlyMap<string, Crate> {
  const before = known.get(settings)
  if (before) return before
  const crates = new Map<string, Crate>()
  for (const [path, text] of settings) {
    if (!/(?:^|\/)Cargo\.toml$/.test(path)) continue
    const said = (part: string, key: string) =>
      new RegExp(`^\\[${part}\\](?:(?!^\\[).)*?^${key}\\s*=\\s*"([^"]+)"`, 'ms').exec(text)?.[1]
    const name = said('lib', 'name') ?? said('package', 'name')
    const root = within(folderOf(path), said('lib', 'path') ?? 'src/lib.rs')
    if (name) crates.set(folderOf(path), { name: name.replaceAll('-', '_'), root })
  }
  known.set(settings, crates)
  return crates
}

/** The name under which other crates import the crate of a file. */
export function crateOf(settings: ReadonlyMap<string, string>, path: string): string | undefined {
  const crates = cratesIn(settings)
  return crates.get(partAround(crates, path))?.name
}

/** Tells whether the crate of a file has one of these, or may be built with a crate that has. */
export function buildsOn(
  settings: ReadonlyMap<string, string>,
  paths: Iterable<string>,
): (path: string) => boolean {
  const crates = cratesIn(settings)
  // A workspace says for all crates below it where those stand that they need: `syn = { path = "crates/syn" }`
  const needed = [...settings].flatMap(([path, text]) =>
    path.endsWith('Cargo.toml')
      ? Array.from(text.matchAll(/\bpath\s*=\s*"([^"]+)"/g), ([, to]) => [
          resolved(folderOf(path), to!),
          folderOf(path),
        ])
      : [],
  )
  const found = new Set(Array.from(paths, (path) => partAround(crates, path)))
  const add = (isMeant: (folder: string) => boolean) => {
    for (const folder of crates.keys()) if (isMeant(folder)) found.add(folder)
  }
  for (const one of found) {
    for (const [to, by = ''] of needed)
      if (to === one) add((folder) => within(folder, '').startsWith(within(by, '')))
  }
  // One that names no other may have that said elsewhere.
  add((folder) => !/dependencies/.test(settings.get(within(folder, 'Cargo.toml')) ?? ''))
  return (path) => found.has(partAround(crates, path))
}
