import type { Translate } from './translate'

const labels: Record<string, string> = {
  saved: 'debug.stateSaved',
  connecting: 'debug.stateConnecting',
  connected: 'debug.stateConnected',
  stopped: 'debug.stateStopped',
  complete: 'debug.stateComplete',
  closed: 'debug.stateClosed',
  failed: 'debug.stateFailed',
  error: 'debug.stateFailed',
  'timed out': 'debug.stateTimedOut',
  'stream finished': 'debug.stateStreamFinished',
}

/** The state of a run in the user's language; a state that only a server knows stays as it is. */
export function runStateLabel(state: string, t: Translate): string {
  if (!state || state === 'Idle') return ''
  const key = labels[state.toLowerCase()]
  if (key) return t(key)
  const [, completed, closed, status] = /^(?:Complete · HTTP (.+)|Closed · (.+)|HTTP (.+))$/.exec(state) ?? []
  // What was refused is not complete.
  if (completed) {
    const key = Number.parseInt(completed, 10) < 400 ? 'debug.stateCompleteHttp' : 'debug.stateHttp'
    return t(key, { status: completed })
  }
  if (closed) return t('debug.stateClosedCode', { code: closed })
  return status ? t('debug.stateHttp', { status }) : state
}

const http1Notice =
  'Custom CA certificates, client certificates, or a proxy require HTTP/1.1; HTTP/2 negotiation was disabled for this request.'

/** A warning of the host as the user reads it. */
export const transportNoticeText = (warning: string, t: Translate): string =>
  warning === http1Notice ? t('debug.http1TransportNotice') : warning
