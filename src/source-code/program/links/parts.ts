import { foldersAbove } from './paths'

// Large programs are built of parts: each stands in a folder of its own, and names the others that it needs.

export interface Part {
  /** The folders of those that it is built with. */
  needs: ReadonlySet<string>
}
export type Parts = ReadonlyMap<string, Part>

/** By the parts of a program, where its files belong. */
const homes = new WeakMap<ReadonlyMap<string, unknown>, Map<string, string>>()

/** The folder of the part that a file belongs to. */
export function partAround(parts: ReadonlyMap<string, unknown>, path: string): string {
  const known = homes.get(parts) ?? new Map<string, string>()
  homes.set(parts, known)
  const before = known.get(path)
  if (before !== undefined) return before
  const home = [...foldersAbove(path)].find((folder) => parts.has(folder)) ?? ''
  known.set(path, home)
  return home
}

const reaches = new WeakMap<Parts, Map<string, ReadonlySet<string>>>()

/** A part with all that it needs, and what that needs. */
export function builtOf(parts: Parts, own: string): ReadonlySet<string> {
  const found = reaches.get(parts) ?? new Map<string, ReadonlySet<string>>()
  reaches.set(parts, found)
  const known = found.get(own)
  if (known) return known
  const all = new Set([own])
  for (const one of all) for (const needed of parts.get(one)?.needs ?? []) all.add(needed)
  found.set(own, all)
  return all
}
