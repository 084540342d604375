import { createContext } from 'react'
import { asFragment, headingFragment, withLinksTo } from './fragments'

/**
 * Where a link to "#…" leads beyond its own text. Answers what follows it; nothing for a place that is not there.
 */
type FindFragment = (fragment: string) => (() => void) | undefined

export const FragmentLinks = createContext<FindFragment>(() => undefined)

/** Takes away the addresses of links that lead nowhere. */
export function withoutDeadFragments(html: string, find: FindFragment): string {
  if (!html.includes('href="#')) return html
  const page = new DOMParser().parseFromString(html, 'text/html')
  return withLinksTo(html, (link) => (find(link) || headingAt(page, link) ? link : undefined))
}

/** The heading that a fragment such as "#error-codes" or "#section/Error-codes" names. */
export function headingAt(page: ParentNode, fragment: string): Element | undefined {
  const wanted = headingFragment(fragment)
  return [...page.querySelectorAll('h1, h2, h3, h4, h5, h6')].find(
    ({ textContent }) => asFragment(textContent) === wanted,
  )
}
