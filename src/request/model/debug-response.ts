/** The answer to a request that has exactly one. */
export interface DebugResponse {
  /** Absent where the protocol knows none. */
  status?: number
  statusText?: string
  /** Names as the server wrote them; a repeated header has a list. */
  headers: Record<string, string | string[]>
  /** As it arrived: numbers and layout are read from this text, never from a parsed value. */
  body: string
  /** What is no text, such as a picture, as a data URL. Its `body` is empty unless it is written as text. */
  media?: string
  /** Its bytes as base64, where they are others than its text has. */
  bytes?: string
  /** Those that its server gets back with the next request, by name. */
  cookies?: Record<string, string>
  /** Of the body in bytes, as it came; absent where it came as text. */
  size?: number
  durationMs?: number
  /** This is only its beginning: it was too large, took too long, was stopped, or its connection broke off. */
  cut?: 'size' | 'time' | 'stop' | 'lost'
}
