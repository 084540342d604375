/** A request as it went out last: after variables, scripts and signing, and at the end of all redirects. */
export interface SentRequest {
  method: string
  url: string
  /** Repeated ones as a list. */
  headers: Record<string, string | string[]>
  /** Absent for a form with files. */
  body?: string
}
