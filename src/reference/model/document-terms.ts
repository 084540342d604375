import { recordOf, textOf } from '../../base/record'

interface Place {
  text: string
  url: string
}

export interface DocumentTerm {
  /** In the viewer's English. */
  label: string
  places: Place[]
}

/** What an API says of itself: in a line, then at length. */
export function introductionOf(info: unknown): string {
  const [summary, description] = [recordOf(info).summary, recordOf(info).description].map((text) =>
    textOf(text).trim(),
  )
  return description!.startsWith(summary!)
    ? description!
    : [summary, description].filter(Boolean).join('\n\n')
}

/** Whom to ask about an API, and on what terms it may be used. */
export function documentTerms(info: unknown): DocumentTerm[] {
  const { contact, license, termsOfService } = recordOf(info)
  const { name, url, email } = recordOf(contact)
  const mail = textOf(email)
  const licence = recordOf(license)
  const place = (text: unknown, url: unknown): Place => ({
    text: textOf(text) || textOf(url),
    url: textOf(url),
  })
  const all = [
    { label: 'Contact', places: [place(name, url), place(mail, mail && `mailto:${mail}`)] },
    { label: 'License', places: [place(licence.name, licence.url)] },
    { label: 'Terms of service', places: [place(termsOfService, termsOfService)] },
  ]
  return all
    .map(({ label, places }) => ({ label, places: places.filter(({ text }) => text) }))
    .filter(({ places }) => places.length > 0)
}
