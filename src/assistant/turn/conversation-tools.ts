import type { HostCard } from '../../chat/model/cards'
import type { TurnTools } from './tool-rounds'

export type ConfirmationOutcome =
  | { status: 'applied' | 'denied'; error?: undefined /** What the model may read now. */; found?: string }
  | { status: 'missing' | 'error'; error?: string; found?: undefined }

/** The tools of the application as one conversation uses them. */
export interface ConversationTools extends TurnTools {
  /** Runs a tool that waited for the user's word, or drops it. */
  resolveConfirmation(confirmId: string, approved: boolean): Promise<ConfirmationOutcome>
  /** The cards that tools want to be shown with the reply; afterwards there are none. */
  takeCards(): HostCard[]
  /** What was done since somebody asked last. */
  drainTrace(): { label: string; ok: boolean }[]
}
