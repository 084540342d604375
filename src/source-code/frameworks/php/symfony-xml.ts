/** The attributes of a tag. */
export const attributesIn = (text: string): Record<string, string> =>
  Object.fromEntries(
    Array.from(text.matchAll(/([\w:]+)\s*=\s*"([^"]*)"/g), ([, name, value]) => [name, value]),
  )

/**
 * Accepts a namespace before the tag, and takes the text up to the next `<`.
 */
const parts = /<(?:\w+:)?(route|import|default|requirement|path|prefix)(\s[^>]*)?>([^<]*)/g

/** Routes in XML, with the names that they have in YAML. */
export function routesInXml(text: string): Record<string, Record<string, unknown>> {
  const all: Record<string, Record<string, unknown>> = {}
  let last: Record<string, unknown> = {}
  // Comments go first, or routes inside them would count.
  for (const [, tag, said = '', inner = ''] of text.replace(/<!--[\s\S]*?(?:-->|$)/g, '').matchAll(parts)) {
    const { id, key, locale, ...attributes } = attributesIn(said)
    if (tag === 'route' || tag === 'import') {
      last = attributes
      // Without an id, the count keeps keys apart: `import 2`.
      all[id ?? `${tag} ${Object.keys(all).length}`] = last
    } else {
      // `<default key="page">1</default>` becomes `{ defaults: { page: '1' } }` in the latest
      // route or import.
      const [list, name] = tag === 'path' || tag === 'prefix' ? [tag, locale] : [`${tag}s`, key]
      last[list] = { ...(last[list] as object | undefined), [name ?? '']: inner.trim() }
    }
  }
  return all
}
