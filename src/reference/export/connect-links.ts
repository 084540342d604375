import { asFragment, headingFragment, linksWithin, withLinksTo } from '../../ui-kit/markdown/fragments'

const headings = /<(h[1-6])(?: id="([^"]+)")?>(.*?)<\/\1>/gs

/**
 * Links of descriptions lead to the operation or heading that they mean; those that mean none are text.
 *
 * @param idOf the id of the section that a link means
 */
export function connectLinks(html: string, idOf: (link: string) => string | undefined): string {
  const own = new Set(Array.from(html.matchAll(/<h[1-6] id="([^"]+)"/g), ([, id]) => `#${id}`))
  const links = new Set(linksWithin(html).filter((link) => !own.has(link)))
  if (links.size === 0) return html

  const wanted = new Set([...links].map(headingFragment))
  const ids = new Map<string, string>()
  const withIds = html.replace(headings, (heading, tag: string, id: string | undefined, content: string) => {
    const fragment = asFragment(content.replace(/<[^>]*>|&(?:#39|amp|gt|lt|quot);/g, ''))
    if (!wanted.has(fragment) || ids.has(fragment)) return heading
    ids.set(fragment, id ?? fragment.slice(1))
    return id ? heading : `<${tag} id="${fragment.slice(1)}">${content}</${tag}>`
  })
  return withLinksTo(withIds, (link) => {
    if (!links.has(link)) return link
    const id = idOf(link) ?? ids.get(headingFragment(link))
    return id && `#${id}`
  })
}
