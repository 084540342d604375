/*
 * Renders a link that opens in a new tab for what `furtherReading` finds in the docs, and nothing
 * when it finds nothing.
 */
import { ExternalLink } from '../ui-kit/icons'
import { furtherReading } from './model/further-reading'

/** The link to documentation elsewhere, `externalDocs`. */
export function MoreAbout({ docs }: { docs: unknown }) {
  const found = furtherReading(docs)
  if (!found) return null
  return (
    <a className="kre-oas-more-about" href={found.url} target="_blank" rel="noopener noreferrer">
      {found.text}
      <ExternalLink aria-hidden="true" size={13} />
    </a>
  )
}
