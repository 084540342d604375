import { type JsonObject, listOf, recordOf } from '../../base/record'

/**
 * The parts of `allOf: [Page, { properties: { items: … } }]`, without what a later one says more of: what a page holds
 * is left open only by itself.
 *
 * @param resolved what a reference leads to
 */
export function refinedParts({ allOf }: JsonObject, resolved: (part: unknown) => unknown): unknown[] {
  const parts = listOf(allOf)
  return parts.flatMap((part, at) => {
    const later = new Set(
      parts.slice(at + 1).flatMap((one) => Object.keys(recordOf(recordOf(one).properties))),
    )
    const whole = recordOf(resolved(part))
    const all = Object.entries(recordOf(whole.properties))
    const own = all.filter(([name]) => !later.has(name))
    if (own.length === all.length) return [part]
    return own.length > 0 ? [{ ...whole, properties: Object.fromEntries(own) }] : []
  })
}
