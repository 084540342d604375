import { foldersAbove, within } from './paths'

/** What others call the crate that a file belongs to. */
export function crateOf(settings: ReadonlyMap<string, string>, path: string): string | undefined {
  for (const folder of foldersAbove(path)) {
    const name = crateIn(settings.get(within(folder, 'Cargo.toml')) ?? '')
    if (name) return name
  }
  return undefined
}

/** The crate that these settings are of. */
export const crateIn = (settings: string): string | undefined =>
  /^\[package\][^[]*?^name\s*=\s*"([^"]+)"/ms.exec(settings)?.[1]?.replaceAll('-', '_')
