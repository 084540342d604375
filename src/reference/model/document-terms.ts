import { recordOf, textOf } from '../../base/record'

export interface DocumentTerm {
  /** In the viewer's English. */
  label: string
  text: string
  url?: string
}

/** Whom to ask about an API, and on what terms it may be used. */
export function documentTerms(info: unknown): DocumentTerm[] {
  const { contact, license, termsOfService } = recordOf(info)
  const { name, url, email } = recordOf(contact)
  const mail = textOf(email)
  const licence = recordOf(license)
  const all = [
    { label: 'Contact', text: textOf(name), url: textOf(url) },
    { label: 'Contact', text: mail, url: mail && `mailto:${mail}` },
    { label: 'License', text: textOf(licence.name), url: textOf(licence.url) },
    { label: 'Terms of service', text: textOf(termsOfService), url: textOf(termsOfService) },
  ]
  return all.flatMap(({ label, text, url }) =>
    text || url ? [{ label, text: text || url, ...(url && { url }) }] : [],
  )
}
