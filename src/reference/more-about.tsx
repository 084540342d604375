import { ExternalLink } from 'lucide-react'
import { textOf } from '../base/record'
import { ownMember } from '../openapi/document'
import { webAddress } from './web-address'

/** The link to documentation elsewhere, `externalDocs`. */
export function MoreAbout({ docs }: { docs: unknown }) {
  const url = ownMember(docs, 'url')
  const href = typeof url === 'string' && webAddress(url)
  if (!href) return null
  return (
    <a className="kre-oas-more-about" href={href} target="_blank" rel="noopener noreferrer">
      {textOf(ownMember(docs, 'description')) || href}
      <ExternalLink aria-hidden="true" size={13} />
    </a>
  )
}
