import { hunksOf } from '../../review/model/hunks'
import type { FileChange } from '../../review/model/records'
import type { CodeState } from './code-state'
import { isSecretFile } from './file-text'

export interface Changes {
  changes: FileChange[]
  /** Changed, but nothing that could be shown. */
  omitted: string[]
}

type Found = FileChange | 'omitted' | 'same'

/** Where a large file lies elsewhere, the repository holds its address. */
const largeFileAddress = /^version https:\/\/git-lfs\.github\.com\/spec\/.*\noid sha256:([\da-f]{64})\n/s

/** Compares states of a project. What it has compared last time it still knows. */
export class ChangeReader {
  #known = new Map<string, Found>()

  /** @param hashOf SHA-256 of the bytes of a file on the disk */
  async between(
    before: CodeState,
    after: CodeState,
    {
      hashOf,
      onProgress,
    }: {
      hashOf?: (path: string) => string | undefined
      onProgress?: (done: number, total: number) => void
    } = {},
  ): Promise<Changes> {
    const paths = [...new Set([...before.ids.keys(), ...after.ids.keys()])]
      .filter((path) => before.ids.get(path) !== after.ids.get(path))
      .sort()
    const keyOf = (path: string) => `${path}\0${before.ids.get(path)}\0${after.ids.get(path)}`
    const unknown = paths.filter((path) => !this.#known.has(keyOf(path)))
    const shown = unknown.filter((path) => !isSecretFile(path))
    const texts = [
      await before.read(shown.filter((path) => before.ids.has(path))),
      await after.read(shown.filter((path) => after.ids.has(path))),
    ] as const

    const known = new Map<string, Found>()
    const result: Changes = { changes: [], omitted: [] }
    for (const [index, path] of paths.entries()) {
      const key = keyOf(path)
      const found =
        this.#known.get(key) ??
        (() => {
          const isThere = [before.ids.has(path), after.ids.has(path)] as const
          const [old, now] = texts.map((side, at) => (isThere[at] ? side.get(path) : ''))
          const address = old && largeFileAddress.exec(old)?.[1]
          if (address) return address === hashOf?.(path) ? 'same' : 'omitted'
          return old === undefined || now === undefined ? 'omitted' : changeOf(path, old, now, isThere)
        })()
      known.set(key, found)
      if (found === 'omitted') result.omitted.push(path)
      else if (found !== 'same') result.changes.push(found)
      if (index % 50 === 0) {
        onProgress?.(index, paths.length)
        // Others wait for an answer, too.
        await new Promise(setImmediate)
      }
    }
    this.#known = known
    return result
  }
}

function changeOf(
  path: string,
  before: string,
  after: string,
  [wasThere, isThere]: readonly [boolean, boolean],
): FileChange | 'same' {
  if (wasThere && isThere && before === after) return 'same'
  const status = wasThere ? (isThere ? 'modified' : 'deleted') : 'added'
  return { path, status, before, after, hunks: hunksOf(before, after) }
}
