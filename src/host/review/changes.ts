import { isSecretFile } from '../../openapi/secrets/secret-file'
import { hunksOf } from '../../review/model/hunks'
import type { FileChange, Omission } from '../../review/model/records'
import type { CodeState } from './code-state'

export interface Changes {
  changes: FileChange[]
  /** Changed, but nothing that could be shown. */
  omitted: string[]
  omissions: Record<string, Omission>
}

type Found = FileChange | Omission | 'same'

/** Who can't wait sees these first. */
const mostAtFirst = 50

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
      patienceMs = Number.POSITIVE_INFINITY,
    }: {
      hashOf?: (path: string) => string | undefined
      onProgress?: (done: number, total: number) => void
      /** After this time only the first change is still compared: the rest is named. */
      patienceMs?: number
    } = {},
  ): Promise<Changes> {
    const paths = changedPaths(before, after)
    const keyOf = (path: string) =>
      [path, ...[before, after].flatMap(({ ids, modes }) => [ids.get(path), modes.get(path)])].join('\0')
    const unknown = paths.filter((path) => !this.#known.has(keyOf(path)))
    const isHurried = patienceMs < Number.POSITIVE_INFINITY
    const shown = unknown.filter((path) => !isSecretFile(path)).slice(0, isHurried ? mostAtFirst : undefined)
    const isRead = new Set(shown)
    const texts = await Promise.all([
      before.read(shown.filter((path) => before.ids.has(path))),
      after.read(shown.filter((path) => after.ids.has(path))),
    ])

    const until = performance.now() + patienceMs

    const result: Changes = { changes: [], omitted: [], omissions: {} }
    const compare = (path: string): Found => {
      const isThere = [before.ids.has(path), after.ids.has(path)] as const
      const status = isThere[0] ? (isThere[1] ? 'modified' : 'deleted') : 'added'
      const isLate = result.changes.length > 0 && performance.now() > until
      if (isLate || !(isRead.has(path) || isSecretFile(path))) return { status, reason: 'reading' }
      const [old, now] = texts.map((side, at) => (isThere[at] ? side.get(path) : ''))
      const address = old && largeFileAddress.exec(old)?.[1]
      if (address && address === hashOf?.(path)) return 'same'
      if (now === undefined || address || (old === undefined && !isThere[1])) {
        return { status, reason: reasonFor(path) }
      }
      return changeOf(path, status, old, now, modesOf(path, before, after))
    }

    const known = new Map<string, Found>()
    for (const [index, path] of paths.entries()) {
      if (index % 50 === 0) {
        onProgress?.(index, paths.length)
        // Others wait for an answer, too.
        await new Promise(setImmediate)
      }
      const found = this.#known.get(keyOf(path)) ?? compare(path)
      if (found !== 'same' && 'reason' in found) {
        result.omissions[path] = found
        if (found.reason === 'reading') {
          result.changes.push(onlyNamed(path, found.status))
          continue
        }
        result.omitted.push(path)
      } else if (found !== 'same') result.changes.push(found)
      known.set(keyOf(path), found)
    }
    this.#known = known
    return result
  }
}

export const changedPaths = (before: CodeState, after: CodeState): string[] =>
  [...new Set([...before.ids.keys(), ...after.ids.keys()])]
    .filter((path) => !isSameContent(path, before, after) || modesOf(path, before, after))
    .sort()

function isSameContent(path: string, before: CodeState, after: CodeState): boolean {
  const [old, now] = [before.blobs?.get(path), after.blobs?.get(path)]
  return before.ids.get(path) === after.ids.get(path) || (old !== undefined && old === now)
}

/** A change whose lines are still to come. */
export const onlyNamed = (path: string, status: Omission['status']): FileChange => ({
  path,
  status,
  before: '',
  after: '',
  hunks: [],
})

const reasonFor = (path: string): Omission['reason'] =>
  path.endsWith('/') ? 'folder' : isSecretFile(path) ? 'secret' : 'noText'

/** How git would write that a path has become something else, or is new and no usual file. */
function modesOf(path: string, before: CodeState, after: CodeState): string | undefined {
  const [old, now] = [before.modes.get(path), after.modes.get(path)]
  if (old && now) return old === now ? undefined : `${old} → ${now}`
  return now && now !== '100644' && !before.ids.has(path) ? now : undefined
}

function changeOf(
  path: string,
  status: FileChange['status'],
  old: string | undefined,
  after: string,
  modes: string | undefined,
): FileChange | 'same' {
  if (status === 'modified' && old === after && !modes) return 'same'
  const before = old ?? ''
  return {
    path,
    status,
    before,
    after,
    hunks: hunksOf(before, after),
    ...(modes && { modes }),
    ...(old === undefined && { isEarlierHidden: true }),
  }
}
