/** The road between a window and the host; all else stands on these three. */
export interface Line {
  /** Rejects with the host's error when the handler fails. */
  request(channel: string, payload: unknown): Promise<unknown>
  /** Fails silently: nobody waits for a notice. */
  notify(channel: string, payload?: unknown): void
  listen(channel: string, callback: (payload: unknown) => void): () => void
  /** Whether the host can't be reached just now. What is asked meanwhile waits. Absent where nothing can break. */
  isDown?(): boolean
}

export type FromWindow =
  { id: number; channel: string; payload?: unknown } | { notice: string; payload?: unknown }
export type ToWindow =
  { id: number; answer?: unknown } | { id: number; failure: string } | { event: string; payload?: unknown }

/** A message to the window, as JSON, with tickets in the place of long texts that wait to be fetched. */
export interface WithTickets {
  tickets: string[]
  message: string
}

/** Says how many messages of the other end have been taken in. Does not count as a message itself. */
export interface Heard {
  heard: number
  /** The host's first word over each socket: the page's name, sealed with the key that only it has. */
  proof?: string
}

/** With these the host closes a socket: it does not know the page any more, or it ends. */
export const unknownPage = 4404
export const hostEnded = 4410
