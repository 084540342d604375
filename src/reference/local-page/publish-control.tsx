/*
 * Offers to publish the shown document, to update it or to take it back. An action asks the
 * hosting service through another tab and tells the program behind the page how it goes: first
 * `authorizing`, then `published`, `local` or `failed`. The link that this program keeps decides
 * which buttons appear, and is read again for each action.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import type { HostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import type { ToldPublication } from '../../bridge/cloud/publication'
import type { CloudHostingRequest } from '../../bridge/services/cloud-hosting'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { cloudOrigin, consoleAddress } from '../docs-tool/hosting/cloud-address'
import { requestFromTab } from '../docs-tool/hosting/request-cloud-hosting'
import { publishedText } from '../export/run-docs-export'

/** What the program behind the page keeps: the page may be loaded anew, or opened twice. */
export interface Publications {
  /** Where the code's documentation is published, if it is. */
  readLink(): Promise<HostedDocumentLink | undefined>
  /**
   * Hears of the start and the outcome of an action.
   */
  tell(publication: ToldPublication): Promise<void>
}

interface PublishControlProps {
  name: string
  text: string
  publications: Publications
}

/** Publishes the shown document once the reader wants it, and takes it back: nothing leaves the machine before. */
export function PublishControl({ name, text, publications }: PublishControlProps) {
  const { t } = useTranslation()
  const [isWaiting, setIsWaiting] = useState(false)
  const [error, setError] = useState('')
  const [link, setLink] = useState<HostedDocumentLink>()
  // Shows a publication from an earlier visit; if it cannot be read, the reason appears as an
  // error.
  useEffect(() => {
    publications.readLink().then(setLink, (reason) => setError(errorText(reason)))
  }, [publications])

  async function ask(action: CloudHostingRequest['action']) {
    const { signal } = new AbortController()
    setIsWaiting(true)
    setError('')
    // Handed over as a function, so the request can begin before the text is ready. The link is
    // read anew, as another tab may have changed it since this one was drawn. Taking back needs no
    // text, so none is built.
    const prepare = async () => {
      const existing = await publications.readLink()
      return {
        name,
        text: action === 'publish' ? await publishedText({ text }, signal) : '',
        existing,
        action,
      }
    }
    try {
      // `requestFromTab` is called before the first `await`, still within the click. If either
      // promise fails, the action counts as failed.
      const [hosted] = await Promise.all([
        requestFromTab(prepare, signal),
        publications.tell({ status: 'authorizing' }),
      ])
      const isPublic = action === 'publish'
      setLink(isPublic ? hosted : undefined)
      // `hosted: null` says outright that there is no publication any more; an `undefined` would
      // vanish from JSON.
      await publications.tell(
        isPublic
          ? { status: 'published', link: consoleAddress(hosted), hosted }
          : { status: 'local', hosted: null },
      )
    } catch (reason) {
      // A message may be the key of a text. The reader sees its translation, while the program
      // gets the message as it was.
      const message = errorText(reason)
      setError(message.startsWith('docs.') ? t(message) : message)
      // A failure to report is swallowed, so that the first error stays in view and the buttons
      // are released below.
      await publications.tell({ status: 'failed', error: message }).catch(() => {})
    }
    setIsWaiting(false)
  }
  // Without an address for the service there is nothing to offer. This stands after the hooks,
  // which React must meet in the same order each time.
  if (!cloudOrigin()) return null
  return (
    <>
      {error && <span role="alert">{said(error)}</span>}
      {link && (
        <>
          <a href={consoleAddress(link)} target="_blank" rel="noopener noreferrer">
            {t('docs.hosting.manage')}
          </a>
          <Button size="sm" disabled={isWaiting} onClick={() => void ask('unpublish')}>
            {t('docs.hosting.unpublish')}
          </Button>
        </>
      )}
      <Button variant="primary" size="sm" loading={isWaiting} onClick={() => void ask('publish')}>
        {isWaiting ? t('docs.cloud.waiting') : t(link ? 'docs.hosting.update' : 'docs.cloud.host')}
      </Button>
    </>
  )
}
