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
