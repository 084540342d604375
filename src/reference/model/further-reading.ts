import { textOf } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { escaped } from './markdown/markdown-text'

export interface FurtherReading {
  text: string
  url: string
}

/** Where a document, a folder or an operation sends its reader for more, `externalDocs`. */
export function furtherReading(docs: unknown): FurtherReading | undefined {
  const url = textOf(ownMember(docs, 'url')).trim()
  const isOnWeb = /^https?:\/\//i.test(url) && URL.canParse(url)
  return isOnWeb ? { text: textOf(ownMember(docs, 'description')).trim() || url, url } : undefined
}

/** The same as a paragraph of Markdown. */
export function furtherReadingText(docs: unknown): string | undefined {
  const found = furtherReading(docs)
  return (
    found && `[${escaped(found.text)}](${new URL(found.url).href.replace(/[()<>]/g, encodeURIComponent)})`
  )
}
