import { canonicalJson } from '../base/canonical-json'
import { errorText } from '../base/error-text'
import { heldChangeOf } from '../base/held-edits'
import { newId } from '../base/id'
import { applyEdits } from '../editor/engine/apply-edits'
import type { TextEdit } from '../editor/engine/text-range'
import { isAmong, type RecordStore, recordKey } from './records/record-store'
import { cutIntoPieces, readPiece, type TextPiece } from './text-pieces'
import type { WorkspaceDocument } from './workspace-document'

export interface OpenDocuments {
  documents: WorkspaceDocument[]
  activeId: string | null
}

/** Keeps what the user has not saved, so that it survives a crash. */
export interface DocumentDrafts {
  restore(): Promise<OpenDocuments>
  /** Takes note of a change and writes soon. Looks at no text, so it may follow every key. */
  keep(open: OpenDocuments): void
  /** Writes what is pending; false when that failed. */
  flush(): Promise<boolean>
  /** Writes without waiting for a batch that is under way: the page is going. */
  leave(): void
}

export interface DraftOptions {
  records: RecordStore
  /** False for a text that is on the disk anyway. */
  needsText(document: WorkspaceDocument): boolean
  /** Stores the text of a document's file without the page's help, as far as it is still the same. */
  storeFile?(document: WorkspaceDocument): Promise<TextPiece[]>
  /** Told after each attempt to write. */
  onWritten(success: boolean, reason?: string): void
}

/** With the time that writing a long text takes, a crash costs less than half a second of typing. */
const paceMs = 250
/** Until a write that failed is tried again. */
const retryMs = 10_000
/** A longer text is stored while it is only shown, so that the first key has little to write. */
const longText = 500_000
/** Pieces in one batch: a long text goes in portions, so that neither typing nor other documents wait for it. */
const portion = 32

const draftKey = (id: string) => recordKey(id, 'draft')
const pieceKey = (id: string, piece: TextPiece) => recordKey(id, 'text', piece.key)
/** The order of all documents belongs to none of them. */
const listKey = recordKey('', 'list')

export type StoredDocument = Omit<WorkspaceDocument, 'value' | 'begun'> & {
  pieces: TextPiece[]
  /** What the edits began with. Most of its parts are those of the text. */
  begun?: { hash: string | null; pieces: TextPiece[] }
  /** Parts of a long text that is on the disk as well: they go when the next page begins. */
  spare?: TextPiece[]
  /** What an editor has not handed out yet. */
  typed?: TextEdit
}
/** A text that is stored, in parts. */
interface Kept {
  text: string
  pieces: TextPiece[]
}
/** What the host makes of a file. */
interface Copy {
  hash: string
  isRefused?: true
  done: Promise<void>
}
type StoredList = { ids: string[]; activeId: string | null }

const nothing: Kept = { text: '', pieces: [] }

const piecesOf = ({ pieces, begun }: StoredDocument) => [...pieces, ...(begun?.pieces ?? [])]

const bodyMissing =
  'Document recovery body is missing. The empty placeholder cannot be saved. Restore the file from disk or a backup.'

/** To tell whether a record has changed; nothing for one that keeps a text. */
const recordWithoutText = (stored: StoredDocument): string | undefined =>
  stored.pieces.length > 0 || stored.spare || stored.typed ? undefined : canonicalJson(stored)

/** Each document is an entry of its own that names the pieces of its text: what was not edited is not written again. */
export function createDocumentDrafts(options: DraftOptions): DocumentDrafts {
  const { records, needsText, storeFile, onWritten } = options
  /** The record last stored of each document, and the text last cut into pieces. */
  const kept = new Map<
    string,
    Kept & { document?: WorkspaceDocument; begun?: Kept; typed?: TextEdit; record?: string }
  >()
  let keptList: string | undefined
  /** Files whose texts are being stored ahead of the first key, or could not be. */
  const copies = new Map<string, Copy>()
  let latest: OpenDocuments | undefined
  let last: OpenDocuments | undefined
  /** Documents of which the disk has edits, however old. */
  const edited = new Set<string>()
  /** What is not known to be on the disk. A batch that failed goes along with the next one. */
  const changes = new Map<string, unknown>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastWrite = Number.NEGATIVE_INFINITY
  let writing = Promise.resolve(true)
  /** Nothing is written before the stored drafts are known: it would take their places. */
  let isRead = false

  function collectChanges({ documents, activeId }: OpenDocuments) {
    for (const document of documents) {
      const { value, begun, ...fields } = document
      const old = kept.get(document.id)
      const typed = typedInto(document)
      if (old?.document === document && !typed && !old.typed) continue
      let { text, pieces }: Kept = old ?? nothing
      let first = old?.begun
      const needed = needsText(document) || typed !== undefined
      const isAhead = !needed && value.length > longText && !(pieces.length === 0 && isCopied(document))
      const isStored = (needed || isAhead) && !document.recoveryBodyMissing
      // What is typed into a clean text begins with that.
      const start = begun ?? (typed && !document.dirty && document.path ? document : undefined)
      if (isStored) {
        const before = { text, pieces }
        first = start && (first?.text === start.value ? first : store(document.id, start.value, before))
        ;({ text, pieces } = store(document.id, value, pieces.length > 0 ? before : (first ?? before)))
        const left = [...before.pieces, ...(old?.begun?.pieces ?? [])]
        removePieces(document.id, left, [...pieces, ...(first?.pieces ?? [])])
      }
      const stored: StoredDocument = {
        ...fields,
        loaded: needed && fields.loaded !== false,
        pieces: needed ? pieces : [],
        ...(!needed && pieces.length > 0 && { spare: [...pieces, ...(first?.pieces ?? [])] }),
        ...(needed && start && first && { begun: { hash: start.hash, pieces: first.pieces } }),
        ...(typed && { typed, dirty: true }),
      }
      const record = recordWithoutText(stored)
      kept.set(document.id, { document, text, pieces, begun: first, typed, record })
      // Each start makes all documents anew, and few of them differ.
      if (record !== undefined && record === old?.record) continue
      // After the parts that it names.
      changes.delete(draftKey(document.id))
      changes.set(draftKey(document.id), stored)
    }
    const ids = documents.map(({ id }) => id)
    for (const [id, { pieces, begun }] of kept) {
      if (ids.includes(id)) continue
      changes.set(draftKey(id), undefined)
      removePieces(id, [...pieces, ...(begun?.pieces ?? [])])
      kept.delete(id)
    }
    const list: StoredList = { ids, activeId }
    if (canonicalJson(list) !== keptList) changes.set(listKey, list)
    keptList = canonicalJson(list)
  }

  /** Only what differs from the text before is written. */
  function store(id: string, text: string, before: Kept): Kept {
    if (text === before.text) return before
    const { pieces, fresh } = cutIntoPieces(text, before, newId)
    for (const [key, part] of fresh) changes.set(recordKey(id, 'text', key), part)
    return { text, pieces }
  }

  /** False when the page has to store the text of a file by itself. */
  function isCopied(document: WorkspaceDocument): boolean {
    const { id, value, hash } = document
    if (!storeFile || !hash) return false
    const known = copies.get(id)
    if (known?.hash === hash) return !known.isRefused
    const copy: Copy = { hash, done: storeFile(document).then(take, refuse) }
    copies.set(id, copy)
    return true

    function take(pieces: TextPiece[]) {
      const old = kept.get(id)
      if (!old || copies.get(id) !== copy) return removePieces(id, pieces)
      copies.delete(id)
      kept.set(id, { text: value, pieces, typed: old.typed })
      if (last) keep(last)
    }
    function refuse() {
      copy.isRefused = true
      const old = kept.get(id)
      if (old) kept.set(id, { ...old, document: undefined })
      if (last) keep(last)
    }
  }

  /** An editor's small change to the text that is stored: the whole would take too long to put together. */
  function typedInto({ id, value }: WorkspaceDocument): TextEdit | undefined {
    const { text, ...edit } = heldChangeOf(id) ?? {}
    return text === value ? (edit as TextEdit) : undefined
  }

  function removePieces(id: string, pieces: TextPiece[], stillUsed: TextPiece[] = []) {
    const used = new Set(stillUsed.map(({ key }) => key))
    for (const piece of pieces) if (!used.has(piece.key)) changes.set(pieceKey(id, piece), undefined)
  }

  async function write(): Promise<boolean> {
    clearTimeout(timer)
    timer = undefined
    lastWrite = performance.now()
    for (;;) {
      if (!isRead && latest) {
        onWritten(false)
        return false
      }
      // What is typed into a text needs it beneath.
      for (const document of copies.size > 0 && latest ? latest.documents : [])
        if (needsText(document) || typedInto(document)) await copies.get(document.id)?.done
      if (latest) collectChanges(latest)
      latest = undefined
      if (changes.size === 0) {
        onWritten(true)
        return true
      }
      if (!(await writeBatch(nextBatch()))) return false
    }
  }

  /** The newest pieces first; what names or replaces others waits until they are there. */
  function nextBatch(): Map<string, unknown> {
    const isNewPiece = ([key, value]: [string, unknown]) => value !== undefined && isAmong(key, ['text'])
    const later = new Set(
      [...changes]
        .filter(isNewPiece)
        .slice(0, -portion)
        .map(([key]) => key),
    )
    if (later.size === 0) return new Map(changes)
    const mayGo = ([key, value]: [string, unknown]) => {
      if (!isAmong(key, ['draft'])) return value !== undefined && !later.has(key)
      const stored = value as StoredDocument | undefined
      return stored && piecesOf(stored).every((piece) => !later.has(pieceKey(stored.id, piece)))
    }
    return new Map([...changes].filter(mayGo))
  }

  async function writeBatch(batch: Map<string, unknown>): Promise<boolean> {
    try {
      await records.write(batch)
    } catch (error) {
      console.error('[documents] drafts could not be written:', error)
      onWritten(false, errorText(error))
      await forgetSaved(batch)
      timer ??= setTimeout(flush, retryMs)
      return false
    }
    for (const [key, value] of batch) {
      if (changes.get(key) === value) changes.delete(key)
      noteEdited(key, value)
    }
    return true
  }

  function noteEdited(key: string, value: unknown) {
    if (!isAmong(key, ['draft'])) return
    if ((value as StoredDocument | undefined)?.dirty) edited.add(key)
    else edited.delete(key)
  }

  /** A full disk has no room for a word, but for its removal: what is in its file must not come back as it once was. */
  async function forgetSaved(batch: ReadonlyMap<string, unknown>) {
    const saved = [...batch].filter(
      ([key, value]) => edited.has(key) && !(value as StoredDocument | undefined)?.dirty,
    )
    if (saved.length === 0) return
    try {
      await records.write(new Map(saved.map(([key]) => [key, undefined])))
      for (const [key] of saved) edited.delete(key)
    } catch {
      // The next attempt takes them along.
    }
  }

  function keep(open: OpenDocuments) {
    latest = last = open
    timer ??= setTimeout(flush, Math.max(0, lastWrite + paceMs - performance.now()))
  }

  function flush(): Promise<boolean> {
    writing = writing.then(write)
    return writing
  }

  return {
    async restore() {
      const stored = await records.read(['draft', 'list'])
      const { ids = [], activeId = null } = (stored.get(listKey) ?? {}) as Partial<StoredList>
      keptList = canonicalJson(stored.get(listKey))
      stored.delete(listKey)
      const documents: WorkspaceDocument[] = []
      for (const entry of stored.values() as Iterable<StoredDocument>) {
        const { pieces, begun, spare = [], typed, ...fields } = entry
        const { id } = fields
        const unused = pieces.length > 0 ? await records.read(['text'], id) : new Map<string, unknown>()
        const read = (from: TextPiece[]) => from.map((piece) => unused.get(pieceKey(id, piece)))
        const joined = (from: TextPiece[], stored: unknown[]) =>
          from.map((piece, at) => readPiece(String(stored[at]), piece)).join('')
        const parts = read(pieces)
        const oldParts = begun && read(begun.pieces)
        for (const piece of piecesOf(entry)) unused.delete(pieceKey(id, piece))
        // Left behind by pages that are gone.
        for (const key of unused.keys()) changes.set(key, undefined)
        removePieces(id, spare)
        const text = joined(pieces, parts)
        // Without it the user is asked about more than would be needed.
        const first =
          oldParts && !oldParts.includes(undefined)
            ? { text: joined(begun!.pieces, oldParts), pieces: begun!.pieces }
            : undefined
        const value = typed ? applyEdits(text, [typed]) : text
        const document: WorkspaceDocument = parts.includes(undefined)
          ? {
              ...fields,
              value: '',
              loaded: false,
              dirty: true,
              recoveryBodyMissing: true,
              error: bodyMissing,
            }
          : {
              ...fields,
              value,
              ...(first && { begun: { value: first.text, hash: begun!.hash } }),
              recoveryBodyMissing: undefined,
              error: undefined,
            }
        documents.push(document)
        noteEdited(draftKey(id), entry)
        kept.set(id, { document, text, pieces, begun: first, typed, record: recordWithoutText(entry) })
      }
      isRead = true
      const place = ({ id }: WorkspaceDocument) => (ids.includes(id) ? ids.indexOf(id) : ids.length)
      return { documents: documents.sort((a, b) => place(a) - place(b)), activeId }
    },

    keep,
    flush,
    leave() {
      clearTimeout(timer)
      timer = undefined
      if (!isRead) return
      if (latest) collectChanges(latest)
      latest = undefined
      if (changes.size > 0) records.leave(changes)
    },
  }
}
