import { type JsonObject, recordOf } from '../../../base/record'
import {
  itemsOf,
  type Located,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'
import { boolean, each, format, integer, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Reading } from '../routes'

// `class OrderFilter(FilterSet)` says what a list may be searched by.

const kinds: Record<string, JsonObject> = {
  ...each('CharFilter UUIDFilter AllValuesFilter', string),
  NumberFilter: number,
  ...each('BooleanFilter', boolean),
  DateFilter: format('date'),
  ...each('DateTimeFilter IsoDateTimeFilter', format('date-time')),
  TimeFilter: format('time'),
  ModelChoiceFilter: integer,
  ...each('ModelMultipleChoiceFilter', { type: 'array', items: integer }),
}

/** Adds all of them to the query; answers whether all are known. */
export function noteFilterSet(reading: Reading, value: Value, depth = 0): boolean {
  const { tracer, contract } = reading
  const type = oneOf(value)
  if (type.is !== 'type' || depth > 5) return false
  let isWhole = noteMeta(reading, type)
  for (const { name, value: made } of type.code.fields) {
    const to = made?.is === 'call' ? made.to : undefined
    const kind = to?.is === 'member' || to?.is === 'name' ? to.name : ''
    if (kind.endsWith('Filter')) contract.query.get(name).schema = kinds[kind] ?? string
  }
  for (const base of type.code.bases) {
    const of = tracer.meanings.of({ type: base, module: type.module })
    const above: Value | undefined =
      of.is === 'defined' && of.code !== type.code
        ? { is: 'type', code: of.code, module: of.module, statics: new Map() }
        : undefined
    if (above) isWhole = noteFilterSet(reading, above, depth + 1) && isWhole
    else if (of.is !== 'foreign' || !/\.FilterSet$/.test(of.name)) isWhole = false
  }
  return isWhole
}

/** `class Meta: model = Order; fields = {'paid': ['gte', 'lte']}` */
function noteMeta({ tracer, contract }: Reading, { code, module }: Located<'type'>): boolean {
  const meta = code.inner.find(({ name }) => name === 'Meta')
  const said = (name: string) => {
    const value = meta?.fields.find((one) => one.name === name)?.value
    return value && tracer.evaluate(value, module.scope)
  }
  const fields = said('fields')
  if (!fields) return true
  const schemas = schemasOf(tracer)
  const { properties } = schemas.resolved(schemas.ofValue(said('model') ?? object([])))
  const listed = itemsOf(fields).map((one) => [plainTextOf(one), ['exact']] as const)
  const lookups = [...membersOf(fields)].map(
    ([name, ways]) => [name, itemsOf(ways).map((way) => textOf(way) ?? 'exact')] as const,
  )
  const all = [...listed, ...lookups]
  for (const [name, ways] of all) {
    const { readOnly: _, maxLength: __, ...known } = recordOf(recordOf(properties)[name ?? ''])
    for (const way of name ? ways : [])
      contract.query.get(way === 'exact' ? name! : `${name}__${way}`).schema =
        known.type === undefined || /^(?:in|range)$/.test(way) ? string : known
  }
  return all.length > 0 && all.every(([name]) => name !== undefined)
}
