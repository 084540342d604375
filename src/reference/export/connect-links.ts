import { asFragment, headingFragment } from '../../ui-kit/markdown/as-fragment'

const headings = /<(h[1-6])(?: id="([^"]+)")?>(.*?)<\/\1>/gs
const linksWithin = /(<a(?: [\w-]+="[^"]*")*?) href="(#[^"]*)"/g
const ownAddress = /^#(?:group|operation)(?:-\d+)+$/

/**
 * Links of descriptions lead to the operation or heading that they mean; those that mean none are text.
 *
 * @param idOf the id of the section that a link means
 */
export function connectLinks(html: string, idOf: (link: string) => string | undefined): string {
  const links = new Set(Array.from(html.matchAll(linksWithin), ([, , link]) => link!))
  const wanted = new Set([...links].filter((link) => !ownAddress.test(link)).map(headingFragment))
  if (wanted.size === 0) return html

  const ids = new Map<string, string>()
  const withIds = html.replace(headings, (heading, tag: string, id: string | undefined, content: string) => {
    const fragment = asFragment(content.replace(/<[^>]*>|&(?:#39|amp|gt|lt|quot);/g, ''))
    if (!wanted.has(fragment) || ids.has(fragment)) return heading
    ids.set(fragment, id ?? fragment.slice(1))
    return id ? heading : `<${tag} id="${fragment.slice(1)}">${content}</${tag}>`
  })
  return withIds.replace(linksWithin, (anchor, rest: string, link: string) => {
    if (ownAddress.test(link)) return anchor
    const id = idOf(link.replaceAll('&amp;', '&')) ?? ids.get(headingFragment(link))
    return id ? `${rest} href="#${id}"` : rest
  })
}
