import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import type { HostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import type { Publication } from '../../bridge/cloud/publication'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { cloudOrigin, consoleAddress } from '../docs-tool/hosting/cloud-address'
import { requestCloudHosting } from '../docs-tool/hosting/request-cloud-hosting'
import { publishedText } from '../export/run-docs-export'

interface PublishControlProps {
  name: string
  text: string
  onChange: (publication: Publication) => void
}

/** Publishes the shown document once the reader wants it: nothing leaves the machine before. */
export function PublishControl({ name, text, onChange }: PublishControlProps) {
  const { t } = useTranslation()
  const [{ status, error }, setPublication] = useState<Publication>({ status: 'local' })
  const [link, setLink] = useState<HostedDocumentLink>()
  const isWaiting = status === 'authorizing'
  const change = (publication: Publication) => {
    setPublication(publication)
    onChange(publication)
  }

  async function publish() {
    const { signal } = new AbortController()
    change({ status: 'authorizing' })
    const prepare = async () => ({
      name,
      text: await publishedText({ text }, signal),
      existing: link,
      action: 'publish' as const,
    })
    try {
      const published = await requestCloudHosting(prepare, signal)
      setLink(published)
      change({ status: 'published', link: consoleAddress(published) })
    } catch (reason) {
      const message = errorText(reason)
      change({ status: 'failed', error: message.startsWith('docs.') ? t(message) : message })
    }
  }
  if (!cloudOrigin()) return null
  return (
    <>
      {error && <span role="alert">{said(error)}</span>}
      {link && (
        <a href={consoleAddress(link)} target="_blank" rel="noopener noreferrer">
          {t('docs.hosting.manage')}
        </a>
      )}
      <Button variant="primary" size="sm" loading={isWaiting} onClick={() => void publish()}>
        {isWaiting ? t('docs.cloud.waiting') : t(link ? 'docs.hosting.update' : 'docs.cloud.host')}
      </Button>
    </>
  )
}
