import { createContext } from 'react'
import { asFragment, headingFragment } from './as-fragment'

/**
 * Where a link to "#…" leads beyond its own text. Answers what follows it; nothing for a place that is not there.
 */
export type FindFragment = (fragment: string) => (() => void) | undefined

export const FragmentLinks = createContext<FindFragment>(() => undefined)

/** Takes away the addresses of links that lead nowhere. */
export function withoutDeadFragments(html: string, find: FindFragment): string {
  if (!html.includes('href="#')) return html
  const page = new DOMParser().parseFromString(html, 'text/html')
  // In the text, because what was cleaned must not be written anew.
  return html.replace(/(<a(?: [\w-]+="[^"]*")*?) href="(#[^"]*)"/g, (link, rest: string, address: string) => {
    const fragment = address.replaceAll('&amp;', '&')
    return find(fragment) || headingAt(page, fragment) ? link : rest
  })
}

/** The heading that a fragment such as "#error-codes" or "#section/Error-codes" names. */
export function headingAt(page: ParentNode, fragment: string): Element | undefined {
  const wanted = headingFragment(fragment)
  return [...page.querySelectorAll('h1, h2, h3, h4, h5, h6')].find(
    ({ textContent }) => asFragment(textContent) === wanted,
  )
}
