import { createHash, randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { canonicalJson } from '../../base/canonical-json'
import { recordOf } from '../../base/record'
import { applyTextChange } from '../../base/text-change'
import { tryJson } from '../../base/try-json'
import type { Reply } from '../../bridge/contract'
import type {
  ChangeOnDisk,
  DiskChange,
  DocumentMove,
  OpenFailure,
  WorkspaceDocument,
} from '../../bridge/services/workspace'
import { type FileText, hasByteOrderMark } from '../file-text'
import { isThere, readIfThere } from '../read-if-there'
import {
  indexPathIn,
  indexText,
  readIndex,
  type WorkspaceIndex,
  whereabouts,
  writeIndex,
} from '../workspace-index'
import { undoInterruptedWrites, writeUserFile } from '../write-user-file'
import { removeLeftDrafts, writeWhole } from '../write-whole'
import { type DiskText, encode, hashOf, readDiskText, stillStands, troubleWith } from './disk-text'
import { findMoved, type Seen, seeFile } from './find-moved'
import { watchFile } from './watch-file'

interface OpenDocument {
  id: string
  /** Null until the document is saved for the first time; its text is with the page until then. */
  path: string | null
  /** The state of the file that the page has heard of: anything else is news. */
  known?: string
  /** Its file as it was last, for the day when it is not there. */
  seen?: Seen
  /** Reads and writes of one document wait for each other. */
  turn: Promise<unknown>
  stopWatching?: () => void
}

type Saved = Reply<'workspace:save-document'>

const stateOf = (disk: DiskText) => (disk.kind === 'text' ? disk.hash : disk.kind)

/** The files of the open documents: which they are, their texts, and what other programs do to them. */
export class DocumentFiles {
  readonly indexPath: string
  readonly #folder: string
  readonly #onChange: (change: DiskChange) => void
  readonly #onMove: (move: DocumentMove) => void
  #opened: Promise<Map<string, OpenDocument>> | undefined
  /** Those that can be taken back. */
  readonly #removed = new Map<string, OpenDocument>()
  #activeId: string | null = null
  #indexWritten: Promise<unknown> = Promise.resolve()

  constructor(folder: string, onChange: (change: DiskChange) => void, onMove = (_move: DocumentMove) => {}) {
    this.#folder = folder
    this.#onMove = onMove
    this.indexPath = indexPathIn(folder)
    this.#onChange = onChange
  }

  /** Only the files of edited documents are read, for what happened to them: to read all would hold up each start. */
  async list(
    edited: readonly string[] = [],
  ): Promise<{ documents: WorkspaceDocument[]; activeId: string | null }> {
    const files = [...(await this.#documents()).values()].filter(({ path }) => path)
    const documents = await Promise.all(
      files.map(async (document) => {
        const record = edited.includes(document.id)
          ? (await this.#read(document)).record
          : await this.#find(document)
        return { ...record, value: '', loaded: false }
      }),
    )
    return { documents, activeId: this.#activeId }
  }

  async load(id: string): Promise<Reply<'workspace:load-document'>> {
    const document = (await this.#documents()).get(id)
    if (!document?.path) return unknownDocument
    const { disk, record } = await this.#read(document)
    return disk.kind === 'text'
      ? { success: true, document: record }
      : { success: false, code: disk.kind, error: disk.error }
  }

  /** The text of a file, as long as it is still the one of that hash. */
  async textOf(id: string, hash: string): Promise<FileText> {
    const path = await this.pathOf(id)
    const disk = path ? await readDiskText(path) : undefined
    if (disk?.kind !== 'text' || disk.hash !== hash) throw new Error('This file has changed.')
    return disk.text
  }

  /** Knows from now on a document that has no file yet: a new one, or the page's draft of that id. */
  async register(draftId?: string): Promise<WorkspaceDocument> {
    const documents = await this.#documents()
    const id = draftId ?? randomUUID()
    const removed = this.#removed.get(id)
    const document = documents.get(id) ?? removed ?? { id, path: null, turn: Promise.resolve() }
    documents.set(id, document)
    if (removed?.path) {
      this.#removed.delete(id)
      this.#watch(document)
      await this.#writeIndex()
    }
    if (!draftId) this.#activeId = id
    return document.path
      ? (await this.#read(document)).record
      : { id, name: '', value: '', path: null, hash: null }
  }

  /** One file after the other, so that the answer keeps their order. */
  async open(paths: string[]): Promise<{ documents: WorkspaceDocument[]; failures: OpenFailure[] }> {
    const documents = await this.#documents()
    const opened = new Map<string, WorkspaceDocument>()
    const failures: OpenFailure[] = []
    for (const path of paths) {
      if (!isAbsolute(path)) {
        failures.push({ path, error: 'The path of a file must be absolute.' })
        continue
      }
      const document = (await this.#findByPath(path)) ??
        [...this.#removed.values()].find((removed) => removed.path === path) ??
        (await this.#movedTo(path)) ?? {
          id: await this.#idFor(path),
          path,
          turn: Promise.resolve(),
        }
      const { disk, record } = await this.#read(document)
      if (disk.kind !== 'text') {
        failures.push({ path, error: disk.error, code: disk.kind })
        continue
      }
      documents.set(document.id, document)
      this.#removed.delete(document.id)
      this.#watch(document)
      opened.set(document.id, record)
    }
    const [first] = opened.keys()
    if (first) {
      this.#activeId = first
      await this.#writeIndex()
    }
    return { documents: [...opened.values()], failures }
  }

  async pathOf(id: string): Promise<string | null> {
    return (await this.#documents()).get(id)?.path ?? null
  }

  async activePath(): Promise<string | null> {
    const documents = await this.#documents()
    return documents.get(this.#activeId ?? '')?.path ?? null
  }

  async save(id: string, value: string | ChangeOnDisk, hash: string | null): Promise<Saved> {
    const document = (await this.#documents()).get(id)
    const path = document?.path
    return path ? this.#inTurn(document, () => this.#write(document, path, value, hash)) : unknownDocument
  }

  /** The first save of a document, to a file that the user has chosen. */
  async saveAs(id: string, value: string | ChangeOnDisk, path: string): Promise<Saved> {
    const documents = await this.#documents()
    if (await this.#findByPath(path)) {
      return {
        success: false,
        code: 'document_already_open',
        error: 'This file is already open in another document.',
      }
    }
    const document = documents.get(id) ?? { id, path: null, turn: Promise.resolve() }
    return this.#inTurn(document, async () => {
      const before = await readDiskText(path)
      const current = before.kind === 'text' ? before.hash : null
      const answer = await this.#write(document, path, value, current)
      if (!answer.success || !answer.document) return answer
      document.stopWatching?.()
      document.stopWatching = undefined
      document.path = path
      documents.set(id, document)
      this.#watch(document)
      await this.#writeIndex()
      return answer
    })
  }

  /** The user knows where the file of a document is now. Others of the same folder have moved along. */
  async relocate(id: string, path: string): Promise<WorkspaceDocument> {
    const document = (await this.#documents()).get(id)
    if (!document?.path) throw new Error(unknownDocument.error)
    const other = await this.#findByPath(path)
    if (other && other !== document) throw new Error('This file is already open in another document.')
    await this.#moveWithNeighbours(document, path)
    return (await this.#read(document)).record
  }

  /** Forgets a document; its file stays. */
  async remove(id: string): Promise<Reply<'workspace:remove-document'>> {
    const documents = await this.#documents()
    const document = documents.get(id)
    if (!document) return unknownDocument
    document.stopWatching?.()
    document.stopWatching = undefined
    documents.delete(id)
    this.#removed.set(id, document)
    if (this.#activeId === id) this.#activeId = null
    await this.#writeIndex()
    return { success: true }
  }

  async select(id: string): Promise<void> {
    await this.#documents()
    if (this.#activeId === id) return
    this.#activeId = id
    await this.#writeIndex()
  }

  async updateBaseline(id: string, hash: string | null): Promise<void> {
    const document = (await this.#documents()).get(id)
    if (document && hash) document.known = hash
  }

  async files(): Promise<{ id: string; path: string }[]> {
    return this.#index(await this.#documents()).documents
  }

  async indexText(): Promise<string> {
    return indexText(this.#index(await this.#documents()))
  }

  async close(): Promise<void> {
    const documents = await this.#opened?.catch(() => undefined)
    for (const document of documents?.values() ?? []) document.stopWatching?.()
    await this.#indexWritten
  }

  #documents(): Promise<Map<string, OpenDocument>> {
    this.#opened ??= this.#open().catch((error) => {
      this.#opened = undefined
      throw error
    })
    return this.#opened
  }

  async #open(): Promise<Map<string, OpenDocument>> {
    await undoInterruptedWrites(this.#folder)
    const { documents, activeId } = await readIndex(this.indexPath)
    this.#activeId = activeId
    const seen = await readSeen(this.#seenPath)
    const opened = documents.map(
      ({ id, path }): OpenDocument => ({ id, path, seen: seen[id], turn: Promise.resolve() }),
    )
    for (const document of opened) this.#watch(document)
    return new Map(opened.map((document) => [document.id, document]))
  }

  #inTurn<Result>(document: OpenDocument, work: () => Promise<Result>): Promise<Result> {
    const result = document.turn.then(work)
    // Only the end counts: its result may be a whole text, kept until the next turn.
    document.turn = result.then(noop, noop)
    return result
  }

  #read(document: OpenDocument): Promise<{ disk: DiskText; record: WorkspaceDocument }> {
    return this.#inTurn(document, async () => {
      // Not awaited: nobody needs the folder tidy to read the file.
      if (document.known === undefined) void removeLeftDrafts(document.path!).catch(noop)
      const disk = await this.#look(document)
      const { id, path } = document as { id: string; path: string }
      document.known ??= stateOf(disk)
      const record = { id, name: basename(path), path }
      return disk.kind === 'text'
        ? {
            disk,
            record: {
              ...record,
              value: disk.text.asPayload(),
              hash: disk.hash,
              ...(hasByteOrderMark(disk.bytes) && { hasMark: true }),
            },
          }
        : { disk, record: { ...record, value: '', hash: null, loaded: false, error: disk.error } }
    })
  }

  /** What stands in the file of a document, wherever that has gone. */
  async #look(document: OpenDocument): Promise<DiskText> {
    const disk = await readDiskText(document.path!)
    if (disk.kind === 'missing' && (await this.#follow(document))) return readDiskText(document.path!)
    if (disk.kind === 'text') await this.#see(document, disk)
    return disk
  }

  /** A file that is not in its place may have got another name, or a folder above it. False when nobody can tell. */
  async #follow(document: OpenDocument): Promise<boolean> {
    const { path, seen } = document
    const moved = path && seen && (await findMoved(path, seen))
    if (!moved || (await this.#findByPath(moved))) return false
    await this.#moveTo(document, moved)
    return true
  }

  async #moveTo(document: OpenDocument, path: string): Promise<void> {
    const before = document.path!
    if (before === path) return
    document.stopWatching?.()
    document.stopWatching = undefined
    document.path = path
    const disk = await readDiskText(path)
    const places = [before, ...(document.seen?.places ?? []).filter((place) => place !== path)].slice(
      0,
      mostPlaces,
    )
    if (disk.kind === 'text') document.seen = await seeFile(path, disk, places)
    this.#watch(document)
    await this.#writeIndex()
    await this.#writeSeen()
    this.#onMove({ id: document.id, path, before })
  }

  async #moveWithNeighbours(document: OpenDocument, path: string): Promise<void> {
    const before = document.path!
    await this.#inTurn(document, () => this.#moveTo(document, path))
    for (const neighbour of (await this.#documents()).values()) {
      const moved = neighbour.path && (await movedAlong(neighbour.path, before, path))
      if (moved && !(await this.#findByPath(moved)))
        await this.#inTurn(neighbour, () => this.#moveTo(neighbour, moved))
    }
  }

  /** The document whose file is gone, and had this text. */
  async #movedTo(path: string): Promise<OpenDocument | undefined> {
    const disk = await readDiskText(path)
    if (disk.kind !== 'text') return undefined
    for (const document of (await this.#documents()).values()) {
      const isSame = document.path && document.seen?.hash === disk.hash
      if (!isSame || (await readDiskText(document.path!)).kind !== 'missing') continue
      await this.#moveWithNeighbours(document, path)
      return document
    }
    return undefined
  }

  async #see(document: OpenDocument, text: { hash: string; bytes: Buffer }): Promise<void> {
    const seen = await seeFile(document.path!, text, document.seen?.places)
    const { at } = seen
    const isNews = canonicalJson(seen) !== canonicalJson({ ...document.seen, at })
    document.seen = seen
    if (!isNews) return
    // Nobody waits for it: at worst the user is asked one day.
    void this.#writeSeen()
  }

  get #seenPath(): string {
    return join(this.#folder, 'places.json')
  }

  #writeSeen(): Promise<unknown> {
    const written = this.#indexWritten.then(async () => {
      const documents = [...(await this.#documents()).values()].filter(({ path, seen }) => path && seen)
      await writeWhole(
        this.#seenPath,
        JSON.stringify(Object.fromEntries(documents.map(({ id, seen }) => [id, seen]))),
      )
    })
    this.#indexWritten = written.catch(noop)
    return this.#indexWritten
  }

  async #find(document: OpenDocument): Promise<Omit<WorkspaceDocument, 'value'>> {
    let error = await troubleWith(document.path!)
    if (error && (await this.#inTurn(document, () => this.#follow(document))))
      error = await troubleWith(document.path!)
    const { id, path } = document
    return { id, name: basename(path!), path, hash: null, ...(error && { error }) }
  }

  #watch(document: OpenDocument) {
    document.stopWatching ??= watchFile(document.path!, () => {
      void this.#inTurn(document, async () => {
        const disk = await this.#look(document)
        if (stateOf(disk) === document.known) return
        // A formatter empties a file before it writes. Who has not finished yet is heard once more.
        await pause(writingMs)
        if (stateOf(await this.#look(document)) !== stateOf(disk)) return
        document.known = stateOf(disk)
        this.#onChange(changeTo(document, disk))
      })
    })
  }

  /** Writes over the state that the text is based on, and over no other. */
  async #write(
    document: OpenDocument,
    path: string,
    value: string | ChangeOnDisk,
    hash: string | null,
  ): Promise<Saved> {
    const before = await readDiskText(path)
    const text = typeof value === 'string' ? value : changed(before, value, hash)
    if (text === undefined) return textNeeded
    const bytes = encode(text, before.kind === 'text' ? before.bytes : undefined)
    const saved = (newHash: string): Saved => {
      document.known = newHash
      return { success: true, document: { path, hash: newHash, name: basename(path) } }
    }
    switch (before.kind) {
      case 'unreadable':
        return { success: false, error: before.error }
      case 'text':
        if (before.bytes.equals(bytes)) return saved(before.hash)
        break
      case 'missing':
        if (await this.#follow(document)) return this.#write(document, document.path!, value, hash)
    }
    if ((before.kind === 'text' ? before.hash : null) !== hash) {
      document.known = stateOf(before)
      return { success: true, conflict: changeTo({ ...document, path }, before) }
    }

    if (before.kind === 'missing') await mkdir(dirname(path), { recursive: true })
    const mayReplace = () => stillStands(path, before)
    if (!(await writeUserFile(this.#folder, path, bytes, mayReplace)))
      return this.#write(document, path, value, hash)
    const newHash = hashOf(bytes)
    if (document.path === path) await this.#see(document, { hash: newHash, bytes })
    return saved(newHash)
  }

  async #findByPath(path: string): Promise<OpenDocument | undefined> {
    const wanted = await whereabouts(path)
    for (const document of (await this.#documents()).values()) {
      if (document.path && (await whereabouts(document.path)) === wanted) return document
    }
    return undefined
  }

  /** Made from the path: a file that is closed and opened again finds its tabs and conversations. */
  async #idFor(path: string): Promise<string> {
    const id = createHash('sha256')
      .update(await whereabouts(path))
      .digest('hex')
      .slice(0, 32)
    // One that has moved, or that can be taken back, has begun here.
    return (await this.#documents()).has(id) || this.#removed.has(id) ? randomUUID() : id
  }

  #index(documents: Map<string, OpenDocument>): WorkspaceIndex {
    const files = [...documents.values()].flatMap(({ id, path }) => (path ? [{ id, path }] : []))
    return { documents: files, activeId: this.#activeId }
  }

  #writeIndex(): Promise<unknown> {
    const written = this.#indexWritten.then(async () =>
      writeIndex(this.indexPath, this.#index(await this.#documents())),
    )
    this.#indexWritten = written.catch(() => {})
    return written
  }
}

const noop = () => {}

const mostPlaces = 5

/** Longer than a program takes to write a file in place. */
const writingMs = 50

/** What a damaged record would tell is nothing that anybody has made. */
const readSeen = async (path: string): Promise<Record<string, Seen | undefined>> =>
  recordOf(tryJson((await readIfThere(path).catch(noop)) ?? '')) as Record<string, Seen>

/** Where a file is that is gone from the folder that another one has left: `from` is in `to` now. */
async function movedAlong(path: string, from: string, to: string): Promise<string | undefined> {
  let [before, after] = [from, to]
  while (basename(before) === basename(after) && before !== dirname(before)) {
    before = dirname(before)
    after = dirname(after)
  }
  const rest = relative(before, path)
  if (before === from || rest.startsWith('..') || isAbsolute(rest)) return undefined
  const moved = join(after, rest)
  return !(await isThere(path)) && (await isThere(moved)) ? moved : undefined
}

const unknownDocument = {
  success: false,
  code: 'not_found',
  error: 'This document is not open any more.',
} as const

const textNeeded = {
  success: false,
  code: 'text_needed',
  error: 'The file is another than the one that was changed.',
} as const

/** Undefined when the change belongs to another state of the file. */
function changed(disk: DiskText, change: ChangeOnDisk, hash: string | null): string | undefined {
  if (disk.kind !== 'text' || disk.hash !== hash) return undefined
  const text = applyTextChange(String(disk.text), change)
  return text.length === change.length ? text : undefined
}

function changeTo({ id, path }: Pick<OpenDocument, 'id' | 'path'>, disk: DiskText): DiskChange {
  const known =
    disk.kind === 'text' ? { value: disk.text.asPayload(), hash: disk.hash } : { value: null, hash: null }
  return { id, path: path ?? '', ...known, missing: disk.kind === 'missing' }
}
