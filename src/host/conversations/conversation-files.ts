import { randomUUID } from 'node:crypto'
import { copyFile, mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { TextMap } from '../../bridge/answers'
import { conversationTitle } from '../../bridge/conversation-title'
import { holdsDocuments, withoutDocuments } from '../../chat/model/chat-session'
import { readIfThere } from '../read-if-there'
import { folderOf } from '../record-place'
import { openVault, type Vault } from '../vault'
import { writeWhole } from '../write-whole'

/** By conversation: its title and the file that holds its record. */
type Index = Map<string, { title: string; file: string }>

/** A title is what the user said first, which may be a secret that only the page knows. The first ones were not sealed. */
interface StoredEntry {
  title?: string
  sealedTitle?: string
  file: string
}

export interface ConversationChanges {
  upserts: Record<string, unknown>
  removed: string[]
}

/**
 * One sealed file for each conversation, behind an index: people paste commands with their credentials, and test data
 * with passwords. A change writes new files first, then the index that names them,
 * and removes the old ones last, so it happens as a whole or not at all.
 */
export class ConversationFiles {
  readonly #home: string
  readonly #folder: string
  readonly #indexPath: string
  #opened: Promise<Index> | undefined
  #changing: Promise<unknown> = Promise.resolve()

  constructor(folder: string) {
    this.#home = folder
    this.#folder = join(folder, 'conversations')
    this.#indexPath = join(this.#folder, 'index.json')
  }

  async titles(): Promise<TextMap> {
    return Object.fromEntries([...(await this.#index())].map(([id, { title }]) => [id, title]))
  }

  /** Null when there is no such conversation; throws when it can't be read. */
  async read(id: string): Promise<unknown> {
    const entry = (await this.#index()).get(id)
    if (!entry) return null
    const { session } = await readRecord(join(this.#folder, entry.file), await openVault(this.#home))
    if (!holdsDocuments(session)) return session
    // The page would wait long for 40 MB.
    const slim = withoutDocuments(session)
    const isAsRead = (index: Index) => index.get(id)?.file === entry.file
    this.change({ upserts: { [id]: slim }, removed: [] }, isAsRead).catch((error) =>
      console.error('[conversations] One could not be written anew:', error),
    )
    return slim
  }

  async readAll(): Promise<Record<string, unknown>> {
    const ids = [...(await this.#index()).keys()]
    return Object.fromEntries(await Promise.all(ids.map(async (id) => [id, await this.read(id)])))
  }

  /** @param isWanted asked when its turn comes */
  change({ upserts, removed }: ConversationChanges, isWanted = (_: Index) => true): Promise<void> {
    const changed = this.#changing.then(async () => {
      const index = await this.#index()
      if (!isWanted(index)) return
      const next: Index = new Map(index)
      for (const id of removed) next.delete(id)
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      const vault = await openVault(this.#home)
      for (const [id, session] of Object.entries(upserts)) {
        const file = `${randomUUID()}.sealed`
        await writeWhole(join(this.#folder, file), vault.seal(JSON.stringify({ id, session })))
        next.set(id, { title: conversationTitle(session), file })
      }
      await this.#writeIndex(next)
      this.#opened = Promise.resolve(next)
      await this.#removeAllBut(next)
    })
    this.#changing = changed.catch(() => {})
    return changed
  }

  /** @param folders of the documents whose conversations go: the first bears its document's id, and the others begin with it */
  async removeWith(folders: readonly string[]): Promise<void> {
    const removed = [...(await this.#index()).keys()].filter((id) =>
      folders.includes(folderOf(id.split(':')[0]!)),
    )
    if (removed.length > 0) await this.change({ upserts: {}, removed })
  }

  async replaceAll(sessions: Record<string, unknown>): Promise<void> {
    const removed = [...(await this.#index()).keys()].filter((id) => !Object.hasOwn(sessions, id))
    await this.change({ upserts: sessions, removed })
  }

  #index(): Promise<Index> {
    this.#opened ??= this.#readIndex().catch((error) => {
      this.#opened = undefined
      throw error
    })
    return this.#opened
  }

  async #readIndex(): Promise<Index> {
    const text = (await readIfThere(this.#indexPath)) ?? '{}'
    let stored: [id: string, entry: StoredEntry][]
    try {
      stored = Object.entries(JSON.parse(text) as Record<string, StoredEntry>)
    } catch {
      console.error('[conversations] The index is damaged; it is made again from the conversations.')
      await copyFile(this.#indexPath, join(this.#folder, `index.damaged-${Date.now()}`))
      const index = await this.#indexFromFiles()
      await this.#writeIndex(index)
      return index
    }
    if (stored.length === 0) return new Map()
    const vault = await openVault(this.#home)
    return new Map(
      stored.map(([id, { title = '', sealedTitle, file }]) => [
        id,
        { title: sealedTitle ? unsealedOrNone(vault, sealedTitle) : title, file },
      ]),
    )
  }

  async #writeIndex(index: Index) {
    const vault = await openVault(this.#home)
    const stored = [...index].map(([id, { title, file }]): [string, StoredEntry] => [
      id,
      { sealedTitle: vault.seal(title), file },
    ])
    await writeWhole(this.#indexPath, JSON.stringify(Object.fromEntries(stored)))
  }

  async #indexFromFiles(): Promise<Index> {
    const index: Index = new Map()
    // Where it can't be opened, no record is to blame.
    const vault = await openVault(this.#home)
    for (const file of await this.#files()) {
      const path = join(this.#folder, file)
      try {
        const { id, session } = await readRecord(path, vault)
        index.set(id, { title: conversationTitle(session), file })
      } catch {
        await rename(path, `${path}.damaged`)
      }
    }
    return index
  }

  /** Also what an interrupted change has left behind. */
  async #removeAllBut(index: Index) {
    const used = new Set([...index.values()].map(({ file }) => file))
    for (const file of await this.#files()) {
      if (!used.has(file)) await rm(join(this.#folder, file), { force: true })
    }
  }

  async #files(): Promise<string[]> {
    return (await readdir(this.#folder)).filter(
      (name) => /\.(?:json|sealed)$/.test(name) && name !== 'index.json',
    )
  }
}

/** Without its title, a conversation is still there. */
function unsealedOrNone(vault: Vault, sealed: string): string {
  try {
    return vault.unseal(sealed)
  } catch {
    return ''
  }
}

async function readRecord(path: string, vault: Vault): Promise<{ id: string; session: unknown }> {
  const text = await readFile(path, 'utf8')
  // The first ones were not sealed.
  return JSON.parse(path.endsWith('.json') ? text : vault.unseal(text))
}
