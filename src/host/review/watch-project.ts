import { type FSWatcher, lstatSync, readdirSync, watch } from 'node:fs'
import { join } from 'node:path'

/** Tools write many files in a row: only the state after such a burst counts. */
const quietMs = 250
/** Where the system can't watch, we look ourselves. */
const lookMs = 4000

/** Written by tools all day, and none of it is the project's own. */
const foreign =
  /(?:^|[\\/])(?:\.git|node_modules|bower_components|__pycache__|\.venv|venv|\.cache|target|\.next)(?:[\\/]|$)/

/** Calls back after something may have changed below a folder. Whoever is called finds out whether it has. */
export class ProjectWatcher {
  #watchers = new Map<string, FSWatcher>()
  #timer: NodeJS.Timeout | undefined
  #looking: NodeJS.Timeout | undefined

  constructor(
    private readonly root: string,
    private readonly gitFolder: string | undefined,
    private readonly onBurst: () => void,
  ) {}

  /** @param folders those with files of the project, relative to its root */
  follow(folders: ReadonlySet<string>): void {
    // Linux would watch each file of each folder by itself, those of others too.
    const isDeep = process.platform === 'darwin' || process.platform === 'win32'
    const wanted = new Set(isDeep ? [this.root] : Array.from(folders, (folder) => join(this.root, folder)))
    // Each commit writes into it.
    if (this.gitFolder) wanted.add(this.gitFolder)
    for (const [folder, watcher] of this.#watchers) {
      if (wanted.has(folder) || isHollow(folder)) continue
      watcher.close()
      this.#watchers.delete(folder)
    }
    for (const folder of wanted) this.#watch(folder, isDeep && folder === this.root)
  }

  close(): void {
    clearTimeout(this.#timer)
    clearInterval(this.#looking)
    for (const watcher of this.#watchers.values()) watcher.close()
    this.#watchers.clear()
  }

  #watch(folder: string, recursive: boolean): void {
    if (this.#watchers.has(folder)) return
    try {
      const watcher = watch(folder, { persistent: false, recursive }, (_, name) => {
        if (name !== null && foreign.test(name)) return
        if (!recursive && name !== null && folder !== this.gitFolder) this.#watchNew(join(folder, name))
        this.#noteBurst()
      })
      watcher.on('error', () => {
        watcher.close()
        this.#watchers.delete(folder)
        this.#noteBurst()
      })
      this.#watchers.set(folder, watcher)
    } catch {
      this.#looking ??= setInterval(this.onBurst, lookMs).unref()
    }
  }

  /** A new folder is empty at first, and no list of files names it. It may have come with others in it. */
  #watchNew(path: string): void {
    const inner = this.#watchers.has(path) ? undefined : foldersIn(path)
    if (!inner) return
    this.#watch(path, false)
    for (const folder of inner.folders) this.#watchNew(folder)
  }

  #noteBurst(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.onBurst, quietMs).unref()
  }
}

/** Undefined for what is no folder, or gone. A link leads to folders of others. */
function foldersIn(path: string): { folders: string[]; hasFiles: boolean } | undefined {
  try {
    if (!lstatSync(path).isDirectory()) return undefined
    const entries = readdirSync(path, { withFileTypes: true })
    const folders = entries.filter((entry) => entry.isDirectory() && !foreign.test(entry.name))
    return {
      folders: folders.map(({ name }) => join(path, name)),
      hasFiles: folders.length < entries.length,
    }
  } catch {
    return undefined
  }
}

/** Somebody has made it for files that are still to come. */
function isHollow(path: string): boolean {
  const inner = foldersIn(path)
  return inner !== undefined && !inner.hasFiles && inner.folders.every(isHollow)
}
