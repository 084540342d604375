import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import './media-view.css'

/** A picture or a PDF document. @param source a data URL */
export function MediaView({ source }: { source: string }) {
  const { t } = useTranslation()
  const isPicture = source.startsWith('data:image/')
  const document = useDocumentUrl(isPicture ? undefined : source)
  return (
    <div className="kr-media">
      {isPicture && <img src={source} alt={t('debug.tabPreview')} />}
      {document && <iframe src={document} title={t('debug.tabPreview')} />}
    </div>
  )
}

/** The browser's own viewer wants an address. Whatever the server has sent, it gets it as PDF: it is no page of ours. */
function useDocumentUrl(source: string | undefined): string | undefined {
  const [url, setUrl] = useState<string>()
  useEffect(() => {
    if (!source) return
    const bytes = Uint8Array.from(atob(source.slice(source.indexOf(',') + 1)), (char) => char.charCodeAt(0))
    const made = URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' }))
    setUrl(made)
    return () => URL.revokeObjectURL(made)
  }, [source])
  return url
}
