import type { HostCard } from '../../chat/model/cards'
import type { ToolQuestion } from '../tools/assistant-tool'
import type { TurnTools } from './tool-rounds'

export type ConfirmationOutcome =
  | { status: 'denied' }
  | {
      status: 'applied'
      /** What the model may read now. */
      found?: string
      canUndo?: boolean
    }
  /** Nothing has run: this is what would happen now. */
  | { status: 'changed'; question: ToolQuestion }
  | { status: 'missing' | 'error'; error?: string }

/** The tools of the application as one conversation uses them. */
export interface ConversationTools extends TurnTools {
  /** Runs a tool that waited for the user's word, or drops it. */
  resolveConfirmation(confirmId: string, approved: boolean): Promise<ConfirmationOutcome>
  /** Whether what a confirmation has led to can be taken back: not after a restart. */
  canTakeBack(confirmId: string): boolean
  /** Rejects with the reason why it stays. */
  takeBack(confirmId: string): Promise<void>
  /** The cards that tools want to be shown with the reply; afterwards there are none. */
  takeCards(): HostCard[]
  /** What was done since somebody asked last. */
  drainTrace(): { label: string; ok: boolean }[]
}
