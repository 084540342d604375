import { folderOf, foldersAbove } from './paths'

const known = new WeakMap<ReadonlyMap<string, string>, ReadonlyMap<string, string>>()

/** What others call each crate of a project, by its folder. */
export function cratesIn(settings: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  const before = known.get(settings)
  if (before) return before
  const crates = new Map<string, string>()
  for (const [path, text] of settings) {
    const name = /(?:^|\/)Cargo\.toml$/.test(path)
      ? /^\[package\][^[]*?^name\s*=\s*"([^"]+)"/ms.exec(text)?.[1]
      : undefined
    if (name) crates.set(folderOf(path), name.replaceAll('-', '_'))
  }
  known.set(settings, crates)
  return crates
}

/** What others call the crate that a file belongs to. */
export function crateOf(settings: ReadonlyMap<string, string>, path: string): string | undefined {
  const crates = cratesIn(settings)
  for (const folder of foldersAbove(path)) if (crates.has(folder)) return crates.get(folder)
  return undefined
}
