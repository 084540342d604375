/** A heading as it stands in an address. */
export function asFragment(heading: string): string {
  const words = heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s%_-]/gu, '')
  return new URL(`#${words.replace(/\s/g, '-')}`, 'http://localhost').hash.toLowerCase()
}

/** That of the heading which a link such as "#section/Error-codes" names. */
export const headingFragment = (link: string): string => asFragment(link.slice(1).split('/').at(-1)!)

const linkWithin = /(<a(?: [\w-]+="[^"]*")*?) href="(#[^"]*)"/g
const asText = (attribute: string) => attribute.replaceAll('&amp;', '&')

/** Where the links of clean HTML lead within it. */
export const linksWithin = (html: string): string[] =>
  Array.from(html.matchAll(linkWithin), ([, , address]) => asText(address!))

/**
 * Lets those links lead elsewhere; one without an address is text. All else stays as it is written: what was cleaned
 * must not be written anew.
 */
export const withLinksTo = (html: string, addressOf: (link: string) => string | undefined): string =>
  html.replace(linkWithin, (anchor, withoutAddress: string, address: string) => {
    const link = asText(address)
    const changed = addressOf(link)
    if (changed === link) return anchor
    return changed ? `${withoutAddress} href="${changed}"` : withoutAddress
  })
