/*
 * Works out which query parameters a Django list view takes and writes each with its schema into
 * the contract of the reading. `noteFilters` starts from the filter backends of a view, or else
 * those of the settings, and follows either the plain field list or the filter class. Both ways
 * meet in `noteFields`, which takes types from the schema of the model and adapts them to the
 * comparison. `noteFilterSet` climbs through base classes and answers whether it understood them;
 * a false answer becomes the gap `query-unknown` in the contract.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  itemsOf,
  type Located,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'
import { boolean, each, format, integer, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { classNamed } from './django-authentication'
import { attribute, foreignBases, nameOf, type View } from './django-classes'
import { settingsOf } from './django-settings'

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
  // Stopping at the depth limit counts as not known, so classes that inherit in a circle end here
  // and the caller still records a gap.
  if (type.is !== 'type' || depth > 5) return false
  // Meta comes first, so a filter declared in the same class replaces the schema that Meta gave to
  // that name.
  let isWhole = noteMeta(reading, type)
  for (const { name, value: made } of type.code.fields) {
    const to = made?.is === 'call' ? made.to : undefined
    const kind = to?.is === 'member' || to?.is === 'name' ? to.name : ''
    // `min_total = filters.NumberFilter()` makes the parameter `min_total` a number. A call to
    // another name that ends in `Filter` but isn't in `kinds` counts as text.
    if (kind.endsWith('Filter')) contract.query.get(name).schema = kinds[kind] ?? string
  }
  for (const base of type.code.bases) {
    const of = tracer.meanings.of({ type: base, module: type.module })
    const above: Value | undefined =
      of.is === 'defined' && of.code !== type.code
        ? { is: 'type', code: of.code, module: of.module, statics: new Map() }
        : undefined
    // The recursive call stands left of `&&`: a base has to be read for its parameters even when
    // the answer is already false.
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
  // Without a model the properties are empty, and `comparedBy` then falls back to text for plain
  // comparisons.
  const { properties } = schemas.resolved(schemas.ofValue(said('model') ?? object([])))
  return noteFields(contract, fields, recordOf(properties))
}

/** What some ways of comparing take, whatever they are asked of. */
function comparedBy(way: string, known: JsonObject): JsonObject {
  if (way === 'isnull') return boolean
  if (/^(?:iso_)?(?:year|quarter|month|week|week_?day|day|hour|minute|second)$/.test(way)) return integer
  // `in` and `range` put several values into one parameter, so an integer column `total` gives
  // text for `total__in` but an integer for `total__gte`.
  return known.type === undefined || /^(?:in|range)$/.test(way) ? string : known
}

/** `['owner', 'paid']`, `{'paid': ['gte', 'lte']}` */
function noteFields({ query }: Contract, fields: Value, properties: JsonObject): boolean {
  const listed = itemsOf(fields).map((one) => [plainTextOf(one), ['exact']] as const)
  const lookups = [...membersOf(fields)].map(
    ([name, ways]) => [name, itemsOf(ways).map((way) => textOf(way) ?? 'exact')] as const,
  )
  const all = [...listed, ...lookups]
  for (const [name, ways] of all) {
    // These two describe the stored column, not a search: a read-only `id` can still be asked for
    // in a query.
    const { readOnly: _, maxLength: __, ...known } = recordOf(properties[name ?? ''])
    for (const way of name ? ways : [])
      query.get(way === 'exact' ? name! : `${name}__${way}`).schema = comparedBy(way, known)
  }
  // `every` is true for an empty list, so the length is asked first: fields that couldn't be read
  // at all must not pass as known.
  return all.length > 0 && all.every(([name]) => name !== undefined)
}

/** Whether the method that is being followed has called `self.filter_queryset(…)`. */
export const isFiltering = new Noted<true>()

/** `filterset_fields = ['status']`, and the words that search and order. */
export function noteFilters(reading: Reading, view: View, schema: JsonObject): void {
  const { tracer, contract } = reading
  const settings = membersOf(settingsOf(tracer))
  const said = attribute(tracer, view, 'filter_backends') ?? settings.get('DEFAULT_FILTER_BACKENDS')
  const classes = itemsOf(said).map((one) => classNamed(tracer, one, view.module))
  for (const one of classes) readOwnFilter(tracer, one)
  // The names of foreign bases are joined in, so `class OwnSearch(SearchFilter)` is found by the
  // patterns below as well.
  const backends = classes
    .flatMap((one) => [nameOf(one), ...(one.is === 'type' ? foreignBases(tracer, one) : [])])
    .join()
  if (/DjangoFilterBackend/.test(backends)) {
    const schemas = schemasOf(tracer)
    const [thing] = itemsOf(attribute(tracer, view, 'queryset'))
    // The columns come from the first item of the view's queryset; without one, the schema that
    // the caller passed in has to do.
    const { properties } = schemas.resolved(thing ? schemas.ofValue(thing) : schema)
    const fields = attribute(tracer, view, 'filterset_fields')
    if (fields) noteFields(contract, fields, recordOf(properties))
  }
  if (/DjangoFilter/.test(backends)) {
    const filters = attribute(tracer, view, 'filterset_class') ?? attribute(tracer, view, 'filter_class')
    if (filters && !noteFilterSet(reading, filters)) contract.gaps.add('query-unknown')
  }
  const word = (name: string, usual: string) => plainTextOf(settings.get(name)) ?? usual
  if (/SearchFilter/.test(backends)) contract.query.get(word('SEARCH_PARAM', 'search')).schema = string
  if (/OrderingFilter/.test(backends)) contract.query.get(word('ORDERING_PARAM', 'ordering')).schema = string
}

/** `class TeamFilter(BaseFilterBackend)` may look up what it filters by itself. */
function readOwnFilter(tracer: Tracing, filter: Value): void {
  const own = filter.is === 'type' && methodNamed(tracer, filter, 'filter_queryset')
  // The result is dropped: the method is followed only for what that notes along the way.
  if (own) tracer.call(own, [outside('django.Request')], own.scope.module)
}
