import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { itemKey } from '../../openapi/merge/item-key'
import { isOneKind, isSame, maps } from './merge-values'

/**
 * Where a document says something else than the code, as people read it: `responses.200 (application/json).name`. What
 * the code has said before is no news, unless it was told then and nobody has looked into it since.
 *
 * @param told the places that were told before
 */
export function differingPlaces(
  ours: unknown,
  theirs: unknown,
  base: unknown,
  told: readonly string[] = [],
  start = '',
): string[] {
  const found = new Set<string>()
  const known = told.map((place) => `.${place}`)
  const visit = (place: string, [own, now, old]: Sides, isNamed: boolean, name = ''): void => {
    if (isSame(own, now)) return
    const isNews = !isSame(now, old)
    const toldHere = known.filter((one) => isWithin(one, place))
    if (!isNews && toldHere.length === 0) return
    const sides = [own, now, old].map(byName) as [unknown, unknown, unknown]
    const [mine, code] = sides
    const isMap = !isNamed && (name === 'parameters' || maps.includes(name))
    if (!isRecord(mine) || !isRecord(code) || !(isMap || isOneKind(mine, code))) {
      for (const each of isNews ? [place] : toldHere) found.add(each)
      return
    }
    for (const member of Object.keys({ ...code, ...recordOf(sides[2]), ...mine })) {
      const next = sides.map((side) => memberOf(side, member)) as Sides
      visit(`${place}${stepTo(member, isMap, name)}`, next, isMap, member)
    }
  }
  visit(start, [ours, theirs, base], false)
  return [...found].map((place) => place.slice(1))
}

type Sides = [ours: unknown, theirs: unknown, base: unknown]

/** "query.limits" is none of "query.limit". */
const isWithin = (place: string, whole: string) =>
  place.startsWith(whole) && ['', '.', ' ', '['].includes(place.charAt(whole.length))

const unsaid = ['properties', 'schema', 'itemSchema', 'content', 'parameters']

function stepTo(member: string, isMap: boolean, parent: string): string {
  if (isMap) return parent === 'content' ? ` (${member})` : `.${member}`
  if (member === 'items') return '[]'
  return unsaid.includes(member) ? '' : `.${member}`
}

const memberOf = (value: unknown, name: string): unknown =>
  isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined

/** Parameters by their names. */
function byName(value: unknown): unknown {
  if (!Array.isArray(value) || !value.every((item) => isRecord(item) && itemKey(item))) return value
  const items: JsonObject = {}
  for (const item of value) items[itemKey(item)!] = item
  return items
}
