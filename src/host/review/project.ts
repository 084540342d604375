import { createHash } from 'node:crypto'
import { existsSync, lstatSync, readFile, readFileSync, readlinkSync, type Stats } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { inSteps, mapInSteps, type Steps } from '../../base/steps'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import { splitLines } from '../../review/model/lines'
import { projectFiles } from '../../source-code/project-files'
import { changedPaths } from './changes'
import { type FileMode, textOfCommit } from './code-state'
import { isTestFile, textIn } from './file-text'
import type { KnownFile, ReadOptions } from './known-file'
import { type KnownModes, Repository, type Tracked } from './repository'
import { stateForGit } from './working-state'

/** A page that held more would have no room left for anything else. */
const mostFiles = 50_000
const mostText = 400_000_000
/** Films and archives are told apart by their dates. */
const largestRead = 64_000_000
const readAtOnce = 200
/** On average, of what people write. */
const longestLine = 1000
/** Half the work of the one in `fs/promises`, which counts with thousands of small files. */
const contentOf = promisify<string, Buffer>(readFile)

type Stamp = Pick<KnownFile, 'stamp' | 'mode'>

/** The one name of a folder, whatever links lead to it. */
export async function folderAt(path: string): Promise<string> {
  const isFolder = await stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  )
  if (!isFolder) throw new Error(`There is no folder ${path}.`)
  return realpath(path)
}

/** The files of a folder, as they were when it was last read. Reading again costs only what has changed. */
export class Project {
  files: ReadonlyMap<string, KnownFile> = new Map()
  /** Folders in which something may change that belongs to the project. */
  folders: ReadonlySet<string> = new Set()

  /** Other repositories that this one names the commits of. */
  readonly #within = new Map<string, Project>()

  private constructor(
    readonly root: string,
    readonly repository: Repository | undefined,
  ) {}

  /** @param root as `folderAt` gives it */
  static async open(root: string, signal?: AbortSignal): Promise<Project> {
    return new Project(root, await Repository.of(root, signal))
  }

  /** Whether files have come, gone or been written since the last reading. */
  async hasChanged(): Promise<boolean> {
    const stamps = await this.#stamps()
    return (
      stamps.size !== this.files.size ||
      [...stamps].some(([path, { stamp }]) => this.files.get(path)?.stamp !== stamp)
    )
  }

  async read({ signal, before, onProgress = () => {} }: ReadOptions = {}): Promise<void> {
    onProgress({ phase: 'discover', completed: 0, total: null })
    await folderAt(this.root)
    const [stamps, asBefore] = await Promise.all([this.#stamps(signal), this.#asBefore(before)])
    const files = new Map<string, KnownFile>()
    const fresh: string[] = []
    for (const [path, stamp] of stamps) {
      const last = this.files.get(path)
      const isCurrent = last?.stamp === stamp.stamp && !last.isUnread
      const known = isCurrent ? last : asBefore(path, stamp)
      if (known) files.set(path, known)
      else fresh.push(path)
    }
    let size = 0
    for (let at = 0; at < fresh.length; at += readAtOnce) {
      signal?.throwIfAborted()
      const some = fresh.slice(at, at + readAtOnce)
      const read = await inSteps(mapInSteps(some, (path) => this.#readFile(path, stamps.get(path)!)))
      for (const [index, found] of read.entries()) {
        if (!found) continue
        files.set(some[index]!, found.file)
        size += found.size
      }
      if (size > mostText)
        throw new Error(
          'This project holds too much text to be reviewed as a whole. Choose one of its folders.',
        )
      onProgress({ phase: 'discover', completed: at + some.length, total: fresh.length })
    }
    // In the order of their names, whoever has listed them.
    this.files = new Map([...files].sort(([a], [b]) => (a < b ? -1 : 1)))
  }

  /** Knows files without reading them that are as they were before. */
  async #asBefore(before: ReadOptions['before']) {
    const [state, index] = await Promise.all([before?.(), before && this.repository?.index()])
    return (path: string, { stamp, mode }: Stamp): KnownFile | undefined => {
      const { id, size, mtimeMs, isCertain, isInConflict } = index?.get(path) ?? {}
      if (
        !id ||
        !isCertain ||
        isInConflict ||
        state?.blobs?.get(path) !== id ||
        state.modes.get(path) !== mode
      )
        return undefined
      const [sizeNow, mtimeNow] = stamp.split(':').map(Number)
      // One counts in nanoseconds, the other in fractions.
      const isSame = size === sizeNow && Math.abs(mtimeMs! - mtimeNow!) < 0.001
      return isSame ? { stamp, mode, hash: state.ids.get(path)!, blob: id, isUnread: true } : undefined
    }
  }

  /** A file's text as it is now; undefined when it is gone, or is nothing to be shown. */
  async text(path: string): Promise<string | undefined> {
    const { mode, hash, text } = this.files.get(path) ?? {}
    if (mode === '160000') return path.endsWith('/') ? undefined : textOfCommit(hash!)
    if (mode === '120000') return this.#targetOf(path)?.toString()
    if (!text) return undefined
    const data = await contentOf(join(this.root, path)).catch(() => undefined)
    return data && textIn(data)
  }

  /** All paths, and what their disk can tell of them. */
  async #list(): Promise<[ReadonlyMap<string, Tracked | undefined>, KnownModes]> {
    const { repository } = this
    if (repository) return Promise.all([repository.paths(), repository.knownModes()])
    const { paths } = await projectFiles(this.root, () => true, mostFiles + 1)
    return [new Map(paths.map((path) => [path, undefined])), { hasRunnable: false, hasLinks: true }]
  }

  async #stamps(signal?: AbortSignal): Promise<Map<string, Stamp>> {
    const [paths, modes] = await this.#list()
    if (paths.size > mostFiles) {
      throw new Error('This project has more than 50,000 files. Choose one of its folders.')
    }
    const folders = new Map([['', true]])
    const stamps = await inSteps(this.#look(paths, folders, modes))
    for (const [path, stamp] of stamps) {
      if (stamp.mode === '160000') stamp.stamp = await this.#commitOf(path, paths.get(path), signal)
    }
    signal?.throwIfAborted()
    const own = [...folders].flatMap(([folder, isOwn]) => (isOwn ? [folder] : []))
    const within = [...this.#within].flatMap(([path, { folders }]) =>
      Array.from(folders, (name) => join(path, name)),
    )
    this.folders = new Set([...own, ...within])
    return stamps
  }

  /** What another repository within this one has checked out, and whether it was edited since: both as git says it. */
  async #commitOf(path: string, tracked: Tracked | undefined, signal?: AbortSignal): Promise<string> {
    const folder = join(this.root, path)
    if (!tracked || !existsSync(join(folder, '.git'))) return tracked?.id ?? ''
    const project = this.#within.get(path) ?? (await Project.open(folder, this.repository!.signal))
    this.#within.set(path, project)
    const head = await project.repository?.head()
    if (!head) return ''
    const committed = await project.repository!.stateAt(head.id)
    await project.read({ signal, before: async () => committed })
    const isEdited = changedPaths(committed, await stateForGit(project, committed)).length > 0
    return isEdited ? `${head.id}-dirty` : head.id
  }

  *#look(
    paths: ReadonlyMap<string, Tracked | undefined>,
    folders: Map<string, boolean>,
    { hasRunnable, hasLinks }: KnownModes,
  ): Steps<Map<string, Stamp>> {
    const look = (path: string) => lstatSync(join(this.root, path), { throwIfNoEntry: false })
    /** A link in the place of a folder leads to files of others. */
    const isOwn = (folder: string): boolean => {
      const known = folders.get(folder)
      if (known !== undefined) return known
      const found = isOwn(parentOf(folder)) && look(folder)?.isDirectory() === true
      folders.set(folder, found)
      return found
    }
    const modeOf = (stats: Stats, known: FileMode | undefined): FileMode | undefined => {
      if (stats.isSymbolicLink()) return '120000'
      if (stats.isDirectory()) return known === '160000' ? known : undefined
      if (!stats.isFile()) return undefined
      if (!hasLinks && known === '120000') return known
      return (hasRunnable ? stats.mode & 0o100 : known === '100755') ? '100755' : '100644'
    }
    const found = yield* mapInSteps(paths, ([path, tracked]) => {
      if (path.endsWith('/')) return [path, { stamp: '', mode: '160000' } as Stamp] as const
      const stats = isOwn(parentOf(path)) ? look(path) : undefined
      const mode = stats && modeOf(stats, tracked?.mode)
      if (!mode) return undefined
      const stamp = `${stats.size}:${stats.mtimeMs}:${stats.ctimeMs}:${stats.ino}`
      return [path, { stamp, mode }] as const
    })
    return new Map(found.filter((one) => one !== undefined))
  }

  /** What a link names, which need not be there. */
  #targetOf(path: string): Buffer | undefined {
    const place = join(this.root, path)
    try {
      return lstatSync(place).isSymbolicLink()
        ? readlinkSync(place, { encoding: 'buffer' })
        : readFileSync(place)
    } catch {
      return undefined
    }
  }

  #readFile(path: string, { stamp, mode }: Stamp): { file: KnownFile; size: number } | undefined {
    if (mode === '160000' || Number(stamp.split(':', 1)) > largestRead) {
      return { file: { stamp, mode, hash: stamp }, size: 0 }
    }
    const data = this.#targetOf(path)
    // One that we may not read is there all the same.
    if (!data)
      return existsSync(join(this.root, path)) ? { file: { stamp, mode, hash: stamp }, size: 0 } : undefined
    const text = textIn(data)
    const file: KnownFile = { stamp, mode, hash: createHash('sha256').update(data).digest('hex') }
    const kind = this.repository?.hash
    if (kind) {
      file.blob = blobOf(kind, data)
      if (text?.includes('\r\n')) file.cleanBlob = blobOf(kind, Buffer.from(text.replaceAll('\r\n', '\n')))
    }
    if (text === undefined || mode === '120000' || isSecretFile(path)) return { file, size: 0 }
    const { length } = splitLines(text)
    file.text = { lines: length, test: isTestFile(path) }
    file.isPacked = text.length > longestLine * length
    return { file, size: data.length }
  }
}

const parentOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))

const blobOf = (kind: string, data: Buffer) =>
  createHash(kind).update(`blob ${data.length}\0`).update(data).digest('hex')
