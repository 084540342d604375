import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { bytesOf } from '../../base/base64'
import './media-view.css'

/** A picture, a PDF document, or the beginning of what nobody can show. @param source a data URL */
export function MediaView({ source }: { source: string }) {
  const { t } = useTranslation()
  const isPicture = source.startsWith('data:image/')
  const isDocument = source.startsWith('data:application/pdf')
  const document = useDocumentUrl(isDocument ? source : undefined)
  return (
    <div className="kr-media">
      {isPicture && <img src={source} alt={t('debug.tabPreview')} />}
      {!isPicture && !isDocument && <pre>{bytesInLines(source)}</pre>}
      {document && <iframe src={document} title={t('debug.tabPreview')} />}
    </div>
  )
}

/** Four of Base64 are three bytes: so much is shown of a file. */
const mostSigns = 5460

/** The first bytes as programs for files show them: where each line begins, its bytes, and what of them is a letter. */
function bytesInLines(source: string): string {
  const start = source.indexOf(',') + 1
  const bytes = bytesOf(source.slice(start, start + mostSigns))
  const lines = Array.from({ length: Math.ceil(bytes.length / 16) }, (_, line) => {
    const part = [...bytes.subarray(line * 16, line * 16 + 16)]
    const written = part.map((byte) => byte.toString(16).padStart(2, '0')).join(' ')
    const letters = part.map((byte) => (byte > 31 && byte < 127 ? String.fromCharCode(byte) : '·')).join('')
    return `${(line * 16).toString(16).padStart(8, '0')}  ${written.padEnd(47)}  ${letters}`
  })
  return lines.join('\n')
}

/** The browser's own viewer wants an address. Whatever the server has sent, it gets it as PDF: it is no page of ours. */
function useDocumentUrl(source: string | undefined): string | undefined {
  const [url, setUrl] = useState<string>()
  useEffect(() => {
    if (!source) return
    const bytes = bytesOf(source.slice(source.indexOf(',') + 1))
    const made = URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' }))
    setUrl(made)
    return () => URL.revokeObjectURL(made)
  }, [source])
  return url
}
