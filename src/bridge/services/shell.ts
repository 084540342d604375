import type { CredentialWish } from '../../request/model/credentials/credential-home'
import type { Answer } from '../answers'
import { type Ask, operationsOver, same } from '../invoker'
import type { Line } from '../line'
import type { FileFilter } from './app-settings'

/**
 * What the host wants to know of the person at the window. It names its words by their keys in the page's tables;
 * what the page itself has asked it to say stands there as it is.
 */
export type Question = { title: string; values?: Record<string, string | number> } & (
  | { kind: 'open-files'; filters: FileFilter[]; multiple: boolean; folder?: string }
  | { kind: 'open-folder'; folder?: string }
  | { kind: 'save-file'; filters: FileFilter[]; folder?: string; name: string }
  | { kind: 'confirm'; text: string; accept: string; cancel?: string; danger?: boolean }
)

export type ShellQuestion = Question & { id: string }

/** Whether credentials may leave their home. The page knows what was answered before, and finds the words. */
export interface CredentialQuestion {
  id: string
  kind: 'credentials'
  wish: CredentialWish
}

export interface FolderEntry {
  name: string
  path: string
  folder: boolean
  sizeBytes: number
  modifiedAt: number
}

export interface FolderListing {
  path: string
  /** Null at the root of a disk. */
  parent: string | null
  entries: FolderEntry[]
  /** Folders that people look for first: home, documents, the disks. */
  places: { name: string; path: string }[]
}

export interface ShellRequests {
  /** The chosen paths (an empty list for an accepted confirmation), or null when the user cancelled. */
  'shell:answer': (ask: { id: string; paths: string[] | null }) => void
  /** Without a path: the folder where people start. */
  'shell:list-folder': (ask: { path?: string }) => Answer<{ listing: FolderListing }>
  'shell:create-folder': (ask: { parent: string; name: string }) => Answer<{ path: string }>
  /** Keeps a copy of a file that lies where the host can't read it, in base 64, until the program ends. */
  'shell:keep-file': (ask: { name: string; data: string }) => Answer<{ path: string }>
  /** The real paths of files that the user dropped or picked, by the ticket under which the window keeps them. */
  'shell:file-paths': (ask: { ticket: string; count: number }) => string[]
}

export interface ShellEvents {
  /** A question that the page shows to the user in the application's own look. */
  'shell:ask': ShellQuestion | CredentialQuestion
  /** An address for the user's own browser, which the host can't open. */
  'shell:show-address': { url: string }
  /** A file lies where the user wanted it. */
  'shell:saved': { path: string }
}

export function shellApi(line: Line, window: { seesFilePaths: boolean }) {
  const { invoker, subscriber } = operationsOver<ShellRequests, ShellEvents>(line)
  return {
    /** Whether a file that the user drops or picks tells where it lies. In a browser tab only the host's chooser does. */
    seesFilePaths: window.seesFilePaths,
    onAsk: subscriber('shell:ask'),
    onSaved: subscriber('shell:saved'),
    onAddress: subscriber('shell:show-address'),
    answer: invoker('shell:answer', (questionId: string, paths: string[] | null) => ({
      id: questionId,
      paths,
    })),
    listFolder: invoker('shell:list-folder', (path?: string) => ({ path })),
    keepFile: invoker('shell:keep-file', same<Ask<ShellRequests, 'shell:keep-file'>>),
    createFolder: invoker('shell:create-folder', (parent: string, name: string) => ({ parent, name })),
  }
}
