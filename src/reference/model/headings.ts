import { asFragment, headingFragment } from '../../ui-kit/markdown/fragments'
import type { NavigationGroup } from './navigation-groups'
import type { ReferenceOperation } from './operations'

const headings = /^ {0,3}#{1,6}[ \t]+(.+?)[ \t]*#*$|^(\S.*)\n(?:=+|-{2,})[ \t]*$/gm

/** The headings of a text, as links to them are written. */
const fragmentsIn = (markdown: string): string[] =>
  Array.from(markdown.matchAll(headings), ([, marked, underlined]) =>
    asFragment((marked ?? underlined)!.replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')),
  )

/** Where a heading stands: with an operation, or without one in the texts that come before them all. */
export type HeadingPlace = { operation?: ReferenceOperation }

/** Finds the heading that a link such as "#rate-limits" means, in whatever text of the document it stands. */
export function headingFinder(
  introduction: string,
  guides: readonly NavigationGroup[],
  operations: readonly ReferenceOperation[],
): (link: string) => HeadingPlace | undefined {
  let places: Map<string, HeadingPlace> | undefined
  const read = () => {
    const found = new Map<string, HeadingPlace>()
    const add = (fragments: string[], place: HeadingPlace) => {
      for (const fragment of fragments) if (!found.has(fragment)) found.set(fragment, place)
    }
    add(fragmentsIn(introduction), {})
    for (const { label, description = '' } of guides)
      add([asFragment(label), ...fragmentsIn(description)], {})
    for (const operation of operations) add(fragmentsIn(operation.description ?? ''), { operation })
    return found
  }
  return (link) => {
    // Most documents have no such link, and large ones many texts.
    places ??= read()
    return places.get(headingFragment(link))
  }
}
