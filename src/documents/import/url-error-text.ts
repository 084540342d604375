/*
 * Words a failed fetch as a title and, where something helpful can be said, a hint. `urlErrorText`
 * chooses by the error's code; only for `request` do the details matter, and `statusHint` steps in
 * when neither an unread answer nor a connection error explains the failure.
 */
import type { Translate } from '../../request/model/translate'
import { explainConnectionError } from '../../request/model/troubleshoot'
import { downloadTimeoutMs, UrlImportError } from './download-import-file'

export interface ErrorText {
  title: string
  /** What to do about it. */
  hint?: string
}

/** What the user is told when a document could not be fetched. */
export function urlErrorText(error: unknown, t: Translate): ErrorText {
  // Whatever else was thrown is told as a timeout, with no details.
  const { code, details } =
    error instanceof UrlImportError ? error : { code: 'timeout' as const, details: {} }
  switch (code) {
    case 'url':
      return { title: t('debug.errors.useHttpUrl') }
    case 'too_large':
      return {
        title: t('import.fail.too_large'),
        // A browser tab reads files as it reads the web.
        ...(window.workspaceApi && { hint: t('import.url.tooLarge') }),
      }
    case 'timeout':
      return {
        title: t('responseError.titleTimeout'),
        hint: t('import.url.noAnswer', { seconds: downloadTimeoutMs / 1000 }),
      }
    case 'web_page':
      return { title: t('import.fail.unsupported'), hint: t('import.refused.webPage') }
    case 'sign_in':
      return { title: t('import.fail.unsupported'), hint: t('import.url.signIn') }
    case 'request': {
      // `isUnread` goes before `reason`, and `reason` before the status. With only status 404, the
      // title ends in "· HTTP 404" and the hint says that nothing was found.
      const { status, reason, isUnread } = details
      const title = t('debug.errors.requestFailed')
      return {
        title: status ? `${title} · HTTP ${status}` : title,
        hint: isUnread
          ? t('import.url.notReadable')
          : reason
            ? explainConnectionError(reason, t)
            : statusHint(details, t),
      }
    }
  }
}

function statusHint({ status, location }: UrlImportError['details'], t: Translate): string | undefined {
  // A known redirect target goes before the status. A status such as 500 gets no hint, so the
  // title stands alone.
  if (location) return t('import.url.redirected', { location })
  if (status === 401 || status === 403) return t('import.url.signIn')
  return status === 404 || status === 410 ? t('import.url.notFound') : undefined
}
