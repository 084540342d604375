/** A failure that the page can tell from others by its code. */
export class RequestFailure extends Error {
  constructor(
    message: string,
    readonly code?:
      | 'OAUTH_TOKEN_REQUIRED'
      | 'AUTH_CONFIGURATION'
      | 'maxResponseSize'
      | 'redirect_limit'
      | 'timeout'
      | 'SCRIPT_FAILED'
      | 'CREDENTIALS_KEPT',
  ) {
    super(message)
  }
}
