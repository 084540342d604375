import { open, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { deflateRaw, inflateRaw } from 'node:zlib'
import { writeWhole } from '../write-whole'
import type { CodeState } from './code-state'

/** Where each file's packed text lies; those without one were no texts. */
type Index = Record<string, { hash: string; at?: number; length?: number }>

const packed = promisify(deflateRaw)
const unpacked = promisify(inflateRaw)
const atOnce = 64

const indexOf = (folder: string, id: string) => join(folder, `${id}.json`)
const packOf = (folder: string, id: string) => join(folder, `${id}.pack`)

/** Keeps the code that a round began with: what git knows of it may go, and not every project has git. */
export async function writeBaseline(folder: string, id: string, state: CodeState): Promise<void> {
  const paths = [...state.ids.keys()]
  const index: Index = {}
  const pieces: Buffer[] = []
  let at = 0
  for (let start = 0; start < paths.length; start += atOnce) {
    const some = paths.slice(start, start + atOnce)
    const texts = await state.read(some)
    const data = await Promise.all(
      some.map((path) => {
        const text = texts.get(path)
        return text === undefined ? undefined : packed(text, { level: 1 })
      }),
    )
    for (const [place, path] of some.entries()) {
      const hash = state.ids.get(path)!
      const piece = data[place]
      index[path] = piece ? { hash, at, length: piece.length } : { hash }
      if (!piece) continue
      pieces.push(piece)
      at += piece.length
    }
  }
  await writeWhole(packOf(folder, id), Buffer.concat(pieces))
  await writeWhole(indexOf(folder, id), JSON.stringify(index))
}

export async function readBaseline(folder: string, id: string): Promise<CodeState> {
  const index = new Map(Object.entries(JSON.parse(await readFile(indexOf(folder, id), 'utf8')) as Index))
  return {
    ids: new Map([...index].map(([path, { hash }]) => [path, hash])),
    read: async (paths) => {
      const texts = new Map<string, string>()
      if (paths.length === 0) return texts
      const pack = await open(packOf(folder, id))
      try {
        for (const path of paths) {
          const { at, length } = index.get(path) ?? {}
          if (at === undefined || length === undefined) continue
          const { buffer } = await pack.read(Buffer.alloc(length), 0, length, at)
          texts.set(path, (await unpacked(buffer)).toString())
        }
      } finally {
        await pack.close()
      }
      return texts
    },
  }
}

export async function removeBaseline(folder: string, id: string): Promise<void> {
  for (const path of [indexOf(folder, id), packOf(folder, id)]) await rm(path, { force: true })
}
