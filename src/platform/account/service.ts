import { granted } from '../../bridge/answers'
import type { AccountSummary } from '../../bridge/services/account'
import { fetchPicture } from '../fetch-picture'

/** There is no hosted AI service behind this installation, so there is nothing to retry. */
export class NoServiceError extends Error {}

/** On the desktop the host speaks with the hosted service; a browser tab finds it on its own origin. */
export async function readAccount(): Promise<AccountSummary> {
  if (!window.accountApi) {
    const response = await fetch('/api/ai/account', { credentials: 'include' })
    if (response.status === 404) throw new NoServiceError()
    return passed(response).json() as Promise<AccountSummary>
  }
  const answer = await window.accountApi.summary()
  if (answer.code === 'not_configured') throw new NoServiceError(answer.error)
  if (!answer.account) throw new Error(answer.error)
  const { user } = answer.account
  // The window itself reaches nobody but us.
  const avatarUrl = user.avatarUrl && (await fetchPicture(user.avatarUrl).catch(() => undefined))
  return { ...answer.account, user: { ...user, avatarUrl } }
}

export async function signOut(): Promise<void> {
  if (window.accountApi) {
    granted(await window.accountApi.signOut())
    return
  }
  const answer = passed(await fetch('/api/auth/csrf', { credentials: 'include' }))
  const { csrfToken } = (await answer.json()) as { csrfToken: string }
  const headers = { 'x-csrf-token': csrfToken }
  passed(await fetch('/api/auth/logout', { method: 'POST', credentials: 'include', headers }))
  location.reload()
}

function passed(response: Response): Response {
  if (!response.ok) throw new Error(`The hosted service answered ${response.status}.`)
  return response
}
