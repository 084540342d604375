/** The road between a window and the host; all else stands on these three. */
export interface Line {
  /** Rejects with the host's error when the handler fails. */
  request(channel: string, payload: unknown): Promise<unknown>
  /** Fails silently: nobody waits for a notice. */
  notify(channel: string, payload?: unknown): void
  listen(channel: string, callback: (payload: unknown) => void): () => void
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
