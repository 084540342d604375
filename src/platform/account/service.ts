import type { AccountSummary } from '../../bridge/application'

/** There is no hosted AI service behind this installation, so there is nothing to retry. */
export class NoServiceError extends Error {}

/** On the desktop the host speaks with the hosted service; a browser tab finds it on its own origin. */
export async function readAccount(): Promise<AccountSummary> {
  if (!window.accountApi) return (await call('/api/ai/account')).json() as Promise<AccountSummary>
  const answer = await window.accountApi.summary()
  if (answer.code === 'not_configured') throw new NoServiceError(answer.error)
  if (!answer.account) throw new Error(answer.error)
  return answer.account
}

export async function signOut(): Promise<void> {
  if (window.accountApi) {
    const answer = await window.accountApi.signOut()
    if (!answer.success) throw new Error(answer.error)
    return
  }
  const { csrfToken } = (await (await call('/api/auth/csrf')).json()) as { csrfToken: string }
  await call('/api/auth/logout', { method: 'POST', headers: { 'x-csrf-token': csrfToken } })
  location.reload()
}

async function call(path: string, init?: RequestInit): Promise<Response> {
  const response = await fetch(path, { credentials: 'include', ...init })
  if (!response.ok) throw new Error(`The hosted service answered ${response.status}.`)
  return response
}
