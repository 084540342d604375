import type { ScanProgress } from '../../review/model/records'
import type { CodeState, FileMode } from './code-state'

/** What is known of a file that was read. */
export interface KnownFile {
  /** Changes whenever somebody writes the file. */
  stamp: string
  mode: FileMode
  /** SHA-256 of its bytes; of another repository its commit. */
  hash: string
  /** Nobody has read it yet: git says that it is as it was before. */
  isUnread?: boolean
  /** The names that git would give its content, and its content with git's own line ends. */
  blob?: string
  cleanBlob?: string
  /** Undefined for all that is not shown: no text, or full of secrets. */
  text?: { lines: number; test: boolean }
  /** Made by a tool: its names lead nowhere, and to look for them takes minutes. */
  isPacked?: boolean
}

export interface ReadOptions {
  /** Files that are as they were then need not be read, as far as git knows them. */
  before?: () => Promise<CodeState | undefined>
  signal?: AbortSignal
  onProgress?: (progress: ScanProgress) => void
}
