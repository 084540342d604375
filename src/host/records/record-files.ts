import { randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { KeptRecord } from '../../bridge/services/records'
import { sameValue } from '../../openapi/text/same-value'
import { folderOf, placeOf, recordIn, recordsFolder } from '../record-place'
import { eachOf } from '../some-at-once'
import { openVault, type Vault } from '../vault'
import { syncFolder } from '../write-whole'

const unfinished = '.unfinished'
const aside = '.unreadable'
/** A page that comes later than this has its reasons, and may as well wait for the disk. */
const staysAheadMs = 60_000

/**
 * What the user has made: a folder for each document, and in it a sealed file of fixed name for each record. There is no
 * index, so a change costs the same however much there is.
 */
export class RecordFiles {
  readonly #home: string
  readonly #folder: string
  readonly #removedFolder: string
  /** Files that were read or written since the start. Whatever else stands in a record's place may be unreadable. */
  readonly #known = new Set<string>()
  /** What is still written for a removed document goes along with it. */
  readonly #removed = new Set<string>()
  /** Read before anybody asked, by path, and handed out once. Nobody else writes here. */
  readonly #ahead = new Map<string, KeptRecord>()
  #turn: Promise<unknown> = Promise.resolve()

  constructor(home: string) {
    this.#home = home
    this.#folder = recordsFolder(home)
    this.#removedFolder = join(home, 'removed-records')
  }

  /** Those of these kinds, of one document or of all; and how many of them can't be read now. */
  read(kinds: readonly string[], document?: string): Promise<{ records: KeptRecord[]; unread: number }> {
    return this.#inTurn(() => this.#read((kind) => kinds.includes(kind), document))
  }

  /** Reads what a page asks for first: what lists the documents, and what stands beside the text of the active one. */
  readAhead(activeId: string | null): Promise<void> {
    return this.#inTurn(async () => {
      const found = [await this.#read((kind) => kind === 'draft' || kind === 'list')]
      if (activeId !== null) found.push(await this.#read((kind) => kind !== 'text', activeId))
      for (const record of found.flatMap(({ records }) => records))
        this.#ahead.set(this.#pathOf(record.key), record)
      setTimeout(() => this.#ahead.clear(), staysAheadMs).unref()
    })
  }

  /**
   * All are written beside their places first and then take them in their order; those without a value go last. What
   * fails before that changes nothing.
   */
  write(records: readonly KeptRecord[]): Promise<void> {
    return this.#inTurn(() => this.#write(records))
  }

  /**
   * Takes what a browser has kept while nobody was here. Answers the keys of those whose place has been used by another
   * page since; they stay as they are.
   */
  bring(records: readonly KeptRecord[]): Promise<string[]> {
    return this.#inTurn(async () => {
      const vault = await openVault(this.#home)
      const news: KeptRecord[] = []
      const taken: string[] = []
      await eachOf(records, async ({ base, ...record }) => {
        const there = await this.#recordIn(this.#pathOf(record.key), vault)
        if (!there || there.revision === base) news.push(record)
        else if (!isSameOrLater(there.revision, record.revision) && !sameValue(there.value, record.value))
          taken.push(record.key)
      })
      const place = new Map(records.map(({ key }, index) => [key, index]))
      await this.#write(news.sort((a, b) => place.get(a.key)! - place.get(b.key)!))
      return taken
    })
  }

  /** Takes everything of a document out of sight. Until it is forgotten it can be taken back. */
  remove(document: string): Promise<void> {
    return this.#inTurn(async () => {
      const folder = folderOf(document)
      // Whoever asks twice may still want it back.
      if (this.#removed.has(folder)) return
      const removed = join(this.#removedFolder, folder)
      this.#ahead.clear()
      await rm(removed, { recursive: true, force: true })
      await mkdir(this.#removedFolder, { recursive: true, mode: 0o700 })
      // Also without records: the folder tells the next start what is to go.
      await rename(join(this.#folder, folder), removed).catch((error) => {
        unlessMissing(error)
        return mkdir(removed)
      })
      this.#removed.add(folder)
    })
  }

  takeBack(document: string): Promise<void> {
    return this.#inTurn(async () => {
      const folder = folderOf(document)
      if (!this.#removed.has(folder)) return
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      await rename(join(this.#removedFolder, folder), join(this.#folder, folder))
      this.#removed.delete(folder)
    })
  }

  /** Deletes what was removed: of one document, or all that an earlier run has left. */
  forget(document?: string, beforeDeletion = async (_folders: string[]) => {}): Promise<void> {
    return this.#inTurn(async () => {
      const folders = document === undefined ? await namesIn(this.#removedFolder) : [folderOf(document)]
      if (folders.length === 0) return
      await beforeDeletion(folders)
      for (const folder of folders) {
        await rm(join(this.#removedFolder, folder), { recursive: true, force: true })
        this.#removed.delete(folder)
      }
    })
  }

  async #read(
    isWanted: (kind: string) => boolean,
    document?: string,
  ): Promise<{ records: KeptRecord[]; unread: number }> {
    const vault = await openVault(this.#home)
    const folders = document === undefined ? await namesIn(this.#folder) : [folderOf(document)]
    const records: KeptRecord[] = []
    let unread = 0
    await eachOf(folders, async (folder) => {
      const files = await namesIn(join(this.#folder, folder))
      // Nothing is being written now: these were left behind by a program that ended.
      for (const file of files) if (file.endsWith(unfinished)) await rm(join(this.#folder, folder, file))
      const wanted = files.filter((file) => isWanted(file.split('.')[0]!) && !isAside(file))
      await eachOf(wanted, async (file) => {
        const path = join(this.#folder, folder, file)
        const record = await this.#recordIn(path, vault)
        if (record) records.push(record)
        else unread++
      })
    })
    return { records, unread }
  }

  async #write(records: readonly KeptRecord[]): Promise<void> {
    for (const { key } of records) this.#ahead.delete(this.#pathOf(key))
    const vault = await openVault(this.#home)
    const changed = records.filter(({ value }) => value !== undefined)
    const folders = [...new Set(changed.map(({ key }) => dirname(this.#pathOf(key))))]
    const removed = records.filter(({ value }) => value === undefined)
    const draft = `.${randomBytes(4).toString('hex')}${unfinished}`
    try {
      for (const folder of folders) await mkdir(folder, { recursive: true, mode: 0o700 })
      await eachOf(changed, async (record) => {
        await this.#keepUnreadable(this.#pathOf(record.key), vault)
        await writeThrough(this.#pathOf(record.key) + draft, vault.seal(JSON.stringify(record)))
      })
    } catch (error) {
      for (const { key } of changed) await rm(this.#pathOf(key) + draft, { force: true })
      throw error
    }
    for (const { key } of changed) {
      await rename(this.#pathOf(key) + draft, this.#pathOf(key))
      this.#known.add(this.#pathOf(key))
    }
    await eachOf(folders, syncFolder)
    await eachOf(removed, async ({ key }) => {
      await this.#keepUnreadable(this.#pathOf(key), vault)
      await rm(this.#pathOf(key), { force: true })
    })
  }

  #pathOf(key: string): string {
    const { folder, file } = placeOf(key)
    return join(this.#removed.has(folder) ? this.#removedFolder : this.#folder, folder, file)
  }

  /** Another key, or another version, may read it one day. */
  async #keepUnreadable(path: string, vault: Vault): Promise<void> {
    if (this.#known.has(path) || (await this.#recordIn(path, vault)) !== undefined) return
    await rename(path, `${path}.${Date.now()}${aside}`).catch(unlessMissing)
  }

  async #recordIn(path: string, vault: Vault): Promise<KeptRecord | undefined> {
    const ahead = this.#ahead.get(path)
    if (this.#ahead.delete(path)) return ahead
    try {
      const record = recordIn(await readFile(path, 'utf8'), vault)
      this.#known.add(path)
      return record
    } catch {
      return undefined
    }
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#turn.then(work)
    this.#turn = result.catch(() => {})
    return result
  }
}

const isAside = (file: string) => file.endsWith(unfinished) || file.endsWith(aside)

/** A revision names its page and counts what that page has written. */
function isSameOrLater(revision: string, than: string): boolean {
  const [page, count] = revision.split('.')
  const [otherPage, otherCount] = than.split('.')
  return page === otherPage && Number(count) >= Number(otherCount)
}

const unlessMissing = (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT') throw error
}

/** None for a folder that is not there. One that can't be read is no empty one. */
const namesIn = (folder: string): Promise<string[]> =>
  readdir(folder).catch((error) => {
    unlessMissing(error)
    return []
  })

/** Once it is back, a power cut takes nothing of the file. */
async function writeThrough(path: string, text: string): Promise<void> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(text)
    await file.sync()
  } finally {
    await file.close()
  }
}
