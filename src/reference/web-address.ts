/** The address itself where it leads to the web; relative ones do. */
export function webAddress(href: string): string | undefined {
  const { protocol } = URL.parse(href, 'http://localhost') ?? {}
  return protocol === 'http:' || protocol === 'https:' ? href : undefined
}
