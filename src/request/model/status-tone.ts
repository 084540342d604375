export type StatusTone = 'info' | 'success' | 'danger' | 'neutral'

/**
 * The colour of a run: its state decides, else the status code.
 *
 * @param statusText "200 OK"
 */
export function statusTone(state = '', statusText = ''): StatusTone {
  const now = state.toLowerCase()
  if (now === 'connecting') return 'info'
  if (now === 'connected') return 'success'
  if (now === 'failed' || now === 'error' || now === 'timed out') return 'danger'
  const code = Number(/\b\d{3}\b/.exec(statusText)?.[0])
  if (now.startsWith('closed') || now === 'stopped' || !code) return 'neutral'
  if (code >= 400) return 'danger'
  return code >= 200 && code < 300 ? 'success' : 'neutral'
}
