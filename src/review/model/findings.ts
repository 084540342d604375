import type { Side } from './records'

/** P0 must be repaired at once, P3 can wait for ever. */
export const priorities = ['P0', 'P1', 'P2', 'P3'] as const
export type Priority = (typeof priorities)[number]

/** What a model says of a changed line. Whatever else it has written of it is kept, too. */
export interface ReviewFinding {
  /** The same for the same title at the same line. */
  id: string
  /** The state of the workspace that it was found in. */
  revision: string
  path: string
  side: Side
  line: number
  priority: Priority
  title: string
  evidence: string
  recommendation: string
  /** Asked for are robustness, security and performance. */
  category: string
  /** Asked for are high, medium and low. */
  confidence: string
  /** Its line was edited or is gone since, and the user has decided of it before. */
  hasChanged?: boolean
  /** The user has put it away since. */
  isClosed?: boolean
}
