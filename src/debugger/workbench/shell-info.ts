import type { SessionTarget } from '../session/session-target'

/** What the frame of an open request can do beyond its session. */
export interface ShellInfo {
  target: SessionTarget
  /** Its document has no such operation any more. */
  isGone?: boolean
  /** Brings what was tried out into the document. */
  onAddToSpec: () => void
  /** Of protocols that the document describes in an object of their own. */
  onEditDocumentation?: (() => void) | undefined
  /** Writes an agent's card into the document, and nothing else of the request. */
  onSaveAgentCard?: ((card: unknown) => void) | undefined
}
