import type { FileChange } from '../model/records'
import type { AwaitedText } from './colored-text'

/** The file on view. */
export interface ShownFile {
  path: string
  change: FileChange | undefined
  /** As it is now. */
  text: string
  language: string
  /** What it was, where it has changed, and what it is. */
  awaited: AwaitedText[]
}
