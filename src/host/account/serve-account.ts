import { isRecord } from '../../base/record'
import type { AccountSummary } from '../../bridge/services/account'
import { answering } from '../answering'
import type { Host } from '../host'
import { askAsSet } from '../network/ask-as-set'

const patienceMs = 30_000

/** The account at the hosted AI service, whose address is a setting of the system. */
export function serveAccount(host: Host, service = process.env.KORRINDAL_SERVICE): void {
  const ask = askAsSet(host.folder)
  const call = <Result>(path: string, init: RequestInit, read: (response: Response) => Promise<Result>) =>
    ask(new URL(path, service), { ...init, signal: AbortSignal.timeout(patienceMs) }, (response) => {
      if (!response.ok) throw new Error(`The hosted AI service answered ${response.status}.`)
      return read(response)
    })

  host.handle('account:summary', async () => {
    if (!service) return notSetUp
    return answering(async () => {
      const account = await call('/api/ai/account', {}, (answer): Promise<unknown> => answer.json())
      if (!isRecord(account) || !isRecord(account.user) || !isRecord(account.credits)) {
        throw new Error('The hosted AI service sent no account.')
      }
      return { account: account as unknown as AccountSummary }
    })
  })

  host.handle('account:sign-out', async () => {
    if (!service) return notSetUp
    return answering(async () => {
      const headers = await call('/api/auth/csrf', {}, async (answer) => {
        const { csrfToken } = (await answer.json()) as { csrfToken: string }
        // The token counts only together with the cookies that came with it.
        const cookies = answer.headers.getSetCookie().map((line) => line.split(';')[0])
        return { 'x-csrf-token': csrfToken, cookie: cookies.join('; ') }
      })
      await call('/api/auth/logout', { method: 'POST', headers }, async () => {})
    })
  })
}

const notSetUp = {
  success: false as const,
  code: 'not_configured',
  error: 'No hosted AI service is set up.',
}
