/** A request as it goes out: everything is filled in. */
export interface HttpRequest {
  method: string
  url: URL
  headers: [name: string, value: string][]
  body?: string | Uint8Array
}

export interface HttpResponse {
  status: number
  statusText: string
  /** Repeated ones as lists. */
  headers: Record<string, string | string[]>
  /** A text, or what a JSON text holds. */
  body: unknown
  /** Where redirects have led. */
  url: string
  durationMs: number
}

/** A failure that the page can tell from others. */
export class RequestFailure extends Error {
  constructor(
    readonly code: 'timeout' | 'maxResponseSize' | 'redirect_limit' | 'AUTH_CONFIGURATION',
    message: string,
  ) {
    super(message)
  }
}
