/** Something that a run received or sent, or that happened to its connection. */
export interface StreamEvent {
  /** Unique in its list. */
  id: string
  /** Milliseconds since the epoch. */
  at: number
  /** "meta" tells about the connection. */
  direction: 'in' | 'out' | 'meta'
  /** "message", "open", "close", "error", …, or the name that a server gave its event. */
  kind: string
  /** Text, or a value; a long one is cut and then always text. */
  data: unknown
}
