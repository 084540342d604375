/*
 * Turns the `ApiFilter` marks of an entity into query parameters of its contract. `noteFilters`
 * goes through the marks of the class and then those of its parts, and `noteFilter` finds for each
 * the properties and the kind of filter. The kind builds the names and schemas that go into
 * `query`. What can't be told becomes the gap `query-unknown` instead of a guess.
 */
import type { JsonObject } from '../../../base/record'
import type { Mark } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { itemsOf, membersOf, oneOf, plainTextOf, texts, type Value } from '../../program/values'
import { boolean, each, number } from '../../types/basics'
import type { Marks } from '../marks'
import type { Entity } from './symfony-parts'
import { partsOf } from './symfony-parts'

// `#[ApiFilter(SearchFilter::class, properties: ['name' => 'partial'])]` adds parameters to lists.

const order: JsonObject = { type: 'string', enum: ['asc', 'desc'] }

/**
 * For `price`, the names `gt lt` become `price[gt] price[lt]`, one parameter for each comparison.
 */
const within = (names: string, schema: JsonObject) => (property: string) =>
  each(
    names
      .split(' ')
      .map((one) => `${property}[${one}]`)
      .join(' '),
    schema,
  )

/**
 * Keyed by the class name without its namespace, as `calledIn` gives it; a filter that isn't here
 * has no known parameters.
 */
const kinds: Record<string, (property: string) => Record<string, JsonObject>> = {
  SearchFilter: (property) => ({ [property]: texts }),
  BooleanFilter: (property) => ({ [property]: boolean }),
  NumericFilter: (property) => ({ [property]: number }),
  BackedEnumFilter: (property) => ({ [property]: texts }),
  OrderFilter: (property) => ({ [`order[${property}]`]: order }),
  ExistsFilter: (property) => ({ [`exists[${property}]`]: boolean }),
  DateFilter: within('before strictly_before after strictly_after', texts),
  RangeFilter: within('between gt gte lt lte', texts),
}

/**
 * A class of the program brings its own name, one from outside the name of its type. Without a
 * backslash `lastIndexOf` gives -1, so the whole name stays; the empty name matches no kind.
 */
const calledIn = (value: Value | undefined): string => {
  const one = oneOf(value)
  const said = one.is === 'outside' ? one.types?.[0]?.type : undefined
  const name = one.is === 'type' ? one.code.name : said?.is === 'named' ? said.name : ''
  return name.slice(name.lastIndexOf('\\') + 1)
}

/** @param own the property that the mark stands above; without one, it stands above the class */
function noteFilter({ query, gaps }: Contract, marks: Marks, mark: Mark, own: string | undefined): void {
  const said = marks.named(mark, 'properties')
  // Both forms count: `['name' => 'partial']` gives its keys, `['name']` its items.
  const listed = [
    ...membersOf(said).keys(),
    ...(said ? itemsOf(said) : []).flatMap((one) => plainTextOf(one) ?? []),
  ]
  // Above a property the mark is about that property alone, whatever it lists.
  const properties = own ? [own] : listed
  const kind = kinds[calledIn(marks.value(mark, 'filterClass'))]
  // One of the program's own takes what its code says, and without a list there is one for each property.
  if (!kind || properties.length === 0) gaps.add('query-unknown')
  else
    for (const property of properties)
      for (const [name, schema] of Object.entries(kind(property))) query.get(name).schema = schema
}

export function noteFilters(tracer: Tracing, contract: Contract, marks: Marks, entity: Entity): void {
  for (const mark of marks.all(entity.code, 'ApiFilter')) noteFilter(contract, marks, mark, undefined)
  for (const part of partsOf(tracer, entity))
    for (const mark of marks.all(part, 'ApiFilter')) noteFilter(contract, marks, mark, part.name)
}
