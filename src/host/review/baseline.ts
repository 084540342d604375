/*
 * Stores a state of the code under an id as two files: a JSON index by path, and a pack in which
 * the deflated texts lie one after another. Writing takes over the packed pieces of an earlier
 * baseline where path and hash are still the same, and reads and packs just the rest. Reading
 * gives a CodeState again, with ids, modes and blobs from the index at once and texts from the
 * pack when they are asked for.
 */
import { open, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { isThere } from '../read-if-there'
import { writeWhole } from '../write-whole'
import type { CodeState, FileMode } from './code-state'

/** Where each file's packed text lies; those without one were no texts. */
type Index = Record<string, { hash: string; mode?: FileMode; blob?: string; at?: number; length?: number }>

/** For thousands of small texts: to hand each to another thread would take longer than packing it. */
const packing = { level: 1, memLevel: 3, windowBits: 12, chunkSize: 4096 }
/**
 * Texts are asked for in groups of this size, so that unpacked ones need not all be held at the
 * same time.
 */
const atOnce = 64

const indexOf = (folder: string, id: string) => join(folder, `${id}.json`)
const packOf = (folder: string, id: string) => join(folder, `${id}.pack`)
const readIndex = async (folder: string, id: string) =>
  new Map(Object.entries(JSON.parse(await readFile(indexOf(folder, id), 'utf8')) as Index))

/**
 * Keeps the code that a round began with: what git knows of it may go, and not every project has git.
 *
 * @param last an earlier one, whose texts need not be packed again
 */
export async function writeBaseline(
  folder: string,
  id: string,
  state: CodeState,
  last?: string,
): Promise<void> {
  const known = last ? await readIndex(folder, last) : undefined
  const knownPack = last ? await readFile(packOf(folder, last)) : Buffer.alloc(0)
  const index: Index = {}
  const pieces: Buffer[] = []
  let end = 0
  // Offsets count from the start of the joined pack, so `end` has to grow in the order in which
  // pieces are added. Pieces of 120 and 80 bytes lie at 0 and 120, and the next begins at 200.
  // Without a piece the entry has no `at`, which marks a file without text.
  const keep = (path: string, hash: string, piece: Buffer | undefined) => {
    const [mode, blob] = [state.modes.get(path), state.blobs?.get(path)]
    index[path] = { hash, mode, blob, ...(piece && { at: end, length: piece.length }) }
    if (!piece) return
    pieces.push(piece)
    end += piece.length
  }
  const fresh: string[] = []
  for (const [path, hash] of state.ids) {
    const entry = known?.get(path)
    // Without an earlier baseline there is no entry, so every path counts as fresh.
    if (entry?.hash !== hash) fresh.push(path)
    else {
      const { at, length = 0 } = entry
      // A file that had no text then has none now, as its hash is the same, and it is not read
      // again.
      keep(path, hash, at === undefined ? undefined : knownPack.subarray(at, at + length))
    }
  }
  for (let start = 0; start < fresh.length; start += atOnce) {
    const some = fresh.slice(start, start + atOnce)
    const texts = await state.read(some)
    for (const path of some) {
      const text = texts.get(path)
      // A path that `read` leaves out still gets its entry, so its id is kept though its text is
      // not.
      keep(path, state.ids.get(path)!, text === undefined ? undefined : deflateRawSync(text, packing))
    }
  }
  // The pack goes first: if writing a new id stops in between, there is no index yet and
  // `hasBaseline` says no.
  await writeWhole(packOf(folder, id), Buffer.concat(pieces))
  await writeWhole(indexOf(folder, id), JSON.stringify(index))
}

export async function readBaseline(folder: string, id: string): Promise<CodeState> {
  const index = await readIndex(folder, id)
  return {
    ids: new Map([...index].map(([path, { hash }]) => [path, hash])),
    modes: new Map([...index].flatMap(([path, { mode }]) => (mode ? [[path, mode]] : []))),
    blobs: new Map([...index].flatMap(([path, { blob }]) => (blob ? [[path, blob]] : []))),
    // Each call opens the pack anew, so both the id and its folder must outlive the state. Paths
    // that are unknown or have no text are left out of the answer.
    read: async (paths) => {
      const texts = new Map<string, string>()
      if (paths.length === 0) return texts
      const pack = await open(packOf(folder, id))
      try {
        for (const path of paths) {
          const { at, length } = index.get(path) ?? {}
          if (at === undefined || length === undefined) continue
          const { buffer } = await pack.read(Buffer.alloc(length), 0, length, at)
          texts.set(path, inflateRawSync(buffer).toString())
        }
      } finally {
        await pack.close()
      }
      return texts
    },
  }
}

const filesOf = (folder: string, id: string) => [indexOf(folder, id), packOf(folder, id)]

export const hasBaseline = async (folder: string, id: string): Promise<boolean> =>
  (await Promise.all(filesOf(folder, id).map(isThere))).every(Boolean)

export async function removeBaseline(folder: string, id: string): Promise<void> {
  for (const path of filesOf(folder, id)) await rm(path, { force: true })
}
