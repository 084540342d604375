import type { TextChange } from '../../base/text-change'
import type { ReferredFiles } from '../../openapi/reading/other-files'
import type { Answer } from '../answers'
import { type Ask, field, operationsOver, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'
import { asPayload, type WithLongText } from '../long-text'

export interface WorkspaceDocument {
  id: string
  name: string
  /** The text; empty while `loaded` is false. */
  value: string
  /** A file of it begins with a byte-order mark, which the text lacks. */
  hasMark?: true
  /** Absolute path, or null for a document never saved to disk. */
  path: string | null
  /** Hash of the disk state last seen, or null. */
  hash: string | null
  loaded?: boolean
  /** Why the file can't be read now. */
  error?: string
}

export interface OpenFailure {
  path: string
  error: string
  code?: string
}

/** What another program did to an open document's file. */
export interface DiskChange {
  id: string
  path: string
  /** The text now on disk; null when it can't be read. */
  value: string | null
  /** Null when the file is missing. */
  hash: string | null
  missing: boolean
  error?: string
}

/** The file of a document has got another name, or lies in a folder that has. */
export interface DocumentMove {
  id: string
  path: string
  before: string
}

/** What makes a text, of this many characters, of the one that lies on the disk. */
export interface ChangeOnDisk extends TextChange {
  length: number
}

export interface StorageInfo {
  workspaceYaml: { path: string; sizeBytes: number }
  documents: { id: string; name: string; path: string | null; exists: boolean; sizeBytes: number }[]
  personalFiles: { key: string; path: string; exists: boolean; sizeBytes: number }[]
  totalBytes: number
}

export interface WorkspaceRequests {
  /** `hash` tells only of `edited` documents what lies on the disk. */
  'workspace:list-documents': (ask: { lazy: true; edited?: string[] }) => Answer<{
    documents: WorkspaceDocument[]
    activeId: string | null
  }>
  'workspace:load-document': (ask: { id: string }) => Answer<{ document: WorkspaceDocument }>
  /** The files that a document on the disk refers to, as parts of it. */
  'workspace:read-beside': (ask: { id: string; references: string[] }) => Answer<ReferredFiles>
  /** `title` makes a new document; `id` registers an unsaved draft again under that id. */
  'workspace:create-document': (ask: {
    title?: string
    id?: string
  }) => Answer<{ document: WorkspaceDocument }>
  'workspace:open-documents': () => Answer<{ documents: WorkspaceDocument[]; failures?: OpenFailure[] }>
  'workspace:open-paths': (ask: { paths: string[] }) => Answer<{
    documents: WorkspaceDocument[]
    failures: OpenFailure[]
  }>
  /** `value` only from those who don't keep the text themselves. */
  'workspace:import-document': (ask: { name: string; value?: string; usageContext?: unknown }) => Answer<{
    document: WorkspaceDocument
  }>
  /**
   * `name` proposes a file name for a document without a path. A change in the place of the text is one of the state
   * `hash`; when that is gone, the answer is "text_needed".
   */
  'workspace:save-document': (ask: {
    id: string
    value: string | ChangeOnDisk
    hash: string | null
    name?: string
  }) => Answer<{
    document?: { path: string; hash: string; name: string }
    conflict?: DiskChange
    warning?: string
  }>
  /** Keeps the text of a file with what is not saved, in parts, unless it has changed since. */
  'workspace:store-text': (ask: { id: string; hash: string }) => Answer<{
    pieces: { key: string; length: number }[]
  }>
  /** Asks the user where the file of a document is now. Without a document when nobody chose one. */
  'workspace:relocate-document': (ask: { id: string }) => Answer<{ document?: WorkspaceDocument }>
  'workspace:remove-document': (ask: { id: string }) => Answer
  /** `value` only when the disk text was taken over. */
  'workspace:update-baseline': (ask: { id: string; hash: string | null; value?: string }) => Answer
  'workspace:select-document': (ask: { id: string }) => Answer
  'workspace:get-file-path': () => Answer<{ path: string }>
  'workspace:reveal-file': () => Answer
  'workspace:get-workspace-spec': () => Answer<{ spec: string }>
  'workspace:locate-document': (ask: { id: string }) => Answer<{ path: string; dir: string }>
  'workspace:reveal-document': (ask: { id: string }) => Answer
  'workspace:get-storage-info': () => Answer<StorageInfo>
}

export interface WorkspaceEvents {
  'workspace:document-changed': DiskChange
  'workspace:document-moved': DocumentMove
  /** One of the files that `workspace:read-beside` has looked for. */
  'workspace:beside-changed': { id: string }
}

export function workspaceApi(line: Line, getPathForFile: (file: File | { path?: unknown }) => string) {
  const { invoker, subscriber } = operationsOver<WorkspaceRequests, WorkspaceEvents>(line, {
    'workspace:open-documents': waitsForPerson,
    'workspace:save-document': waitsForPerson,
    'workspace:relocate-document': waitsForPerson,
  })
  return {
    listDocuments: invoker('workspace:list-documents', (edited: string[] = []) => ({ lazy: true, edited })),
    loadDocument: invoker('workspace:load-document', field('id')<string>),
    readBeside: invoker('workspace:read-beside', (id: string, references: string[]) => ({ id, references })),
    createDocument: invoker('workspace:create-document', same<{ title?: string; id?: string }>),
    openDocuments: invoker('workspace:open-documents'),
    openPaths: invoker('workspace:open-paths', (paths: string | string[]) => ({
      paths: Array.isArray(paths) ? paths : [paths],
    })),
    importDocument: invoker(
      'workspace:import-document',
      same<Ask<WorkspaceRequests, 'workspace:import-document'>>,
    ),
    saveDocument: invoker(
      'workspace:save-document',
      (request: WithLongText<Ask<WorkspaceRequests, 'workspace:save-document'>, 'value'>) =>
        asPayload(request),
    ),
    storeText: invoker('workspace:store-text', same<Ask<WorkspaceRequests, 'workspace:store-text'>>),
    relocateDocument: invoker('workspace:relocate-document', field('id')<string>),
    removeDocument: invoker('workspace:remove-document', field('id')<string>),
    updateBaseline: invoker(
      'workspace:update-baseline',
      same<Ask<WorkspaceRequests, 'workspace:update-baseline'>>,
    ),
    selectDocument: invoker('workspace:select-document', field('id')<string>),
    getPathForFile,
    onDocumentChanged: subscriber('workspace:document-changed'),
    onDocumentMoved: subscriber('workspace:document-moved'),
    onBesideChanged: subscriber('workspace:beside-changed'),
    getFilePath: invoker('workspace:get-file-path'),
    revealFile: invoker('workspace:reveal-file'),
    getWorkspaceSpec: invoker('workspace:get-workspace-spec'),
    locateDocument: invoker('workspace:locate-document', field('id')<string>),
    revealDocument: invoker('workspace:reveal-document', field('id')<string>),
    getStorageInfo: invoker('workspace:get-storage-info'),
  }
}
