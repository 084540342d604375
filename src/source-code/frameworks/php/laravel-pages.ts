/*
 * Describes the pages that a paginator gives: which fields they have in an answer, and what their
 * methods return. `pageOf` wraps one sample item in a page of a given kind, `kindOfPage` tells the
 * kind of a value again, and `pageCalls` answers calls on it. All of them go by the keys of
 * `kinds`, so a further kind of page starts with an entry there.
 */
import type { JsonObject } from '../../../base/record'
import { type Call, methodsOf, type Native } from '../../program/natives'
import { Shape } from '../../program/shape'
import { list, type Outside, oneOf, outside, shaped, unknown, type Value } from '../../program/values'
import { boolean, each, integer, string } from '../../types/basics'
import { orNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'

// `Order::paginate(20)` gives a page of them, with its number and where the others are.

const address = orNull(string)
/**
 * `from` and `to` count items, so they are null on a page that has none.
 */
const place = orNull(integer)
const links: JsonObject = {
  type: 'array',
  items: {
    type: 'object',
    properties: { url: address, label: string, active: boolean },
    required: ['url', 'label', 'active'],
  },
}

const simple = { current_page: integer, from: place, path: string, per_page: integer, to: place }
const around = { next_page_url: address, prev_page_url: address }

interface Kind {
  /** What stands beside the things themselves. */
  beside: JsonObject
  /** The same where a resource shows them. */
  meta: JsonObject
}
/**
 * `meta` leaves out the addresses of the next and the previous page, because `besideResources`
 * puts these under `links`.
 */
const kinds: Record<string, Kind> = {
  LengthAwarePaginator: {
    beside: {
      ...simple,
      ...around,
      first_page_url: string,
      last_page: integer,
      last_page_url: string,
      links,
      total: integer,
    },
    meta: { ...simple, last_page: integer, links, total: integer },
  },
  Paginator: { beside: { ...simple, ...around, first_page_url: string }, meta: simple },
  CursorPaginator: {
    beside: { path: string, per_page: integer, next_cursor: address, prev_cursor: address, ...around },
    meta: { path: string, per_page: integer, next_cursor: address, prev_cursor: address },
  },
}

const objectOf = (properties: JsonObject): JsonObject => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
})

/**
 * An instance goes by the last part of its class: `Illuminate\Pagination\Paginator` is a
 * `Paginator`. `Object.hasOwn` keeps inherited names such as `constructor` from passing as a kind.
 */
export const kindOfPage = (value: Value | undefined): Kind | undefined => {
  const one = oneOf(value)
  const type = one.is === 'instance' ? one.typed.type : undefined
  const name = one.is === 'outside' ? one.path : type?.is === 'named' ? type.name.split('\\').at(-1)! : ''
  return Object.hasOwn(kinds, name) ? kinds[name] : undefined
}

/** What stands around the things of a page, where a resource shows them. */
export const besideResources = ({ meta }: Kind): JsonObject => ({
  links: objectOf(each('first last prev next', address)),
  meta: objectOf(meta),
})

/**
 * `name` must be a key of `kinds`, as its entry is read without a check. The item goes in twice:
 * as a schema under `data`, and as a value in `each`.
 */
export const pageOf = (name: string, item: Value, { tracer }: Pick<Call, 'tracer'>): Outside => {
  const data = { type: 'array', items: schemasOf(tracer).ofValue(item) }
  return outside(name, { data: new Shape(objectOf({ data, ...kinds[name]!.beside })), each: item })
}

/** `$orders->through(fn ($order) => …)` */
const through: Native = (call) => {
  const { tracer, self, args, module } = call
  const one = oneOf(self)
  // The first item stands for all, so the callback is traced once. A page known only by its class
  // has no path, and gives undefined.
  const [item = unknown] = tracer.itemsOf(one)
  const made = tracer.call(args[0] ?? unknown, [item], module)
  return one.is === 'outside' ? pageOf(one.path, made, call) : undefined
}

const items: Native = ({ tracer, self = unknown }) => list(tracer.itemsOf(self), true)

export const pageCalls: Record<string, Native> = methodsOf(Object.keys(kinds), {
  through,
  ...each('items getCollection', items),
  ...each('toArray appends withQueryString onEachSide withPath setPath fragment', ({ self }: Call) => self),
  ...each('currentPage lastPage perPage total count firstItem lastItem', () => shaped(integer)),
  ...each('hasMorePages hasPages onFirstPage isEmpty isNotEmpty', () => shaped(boolean)),
  ...each('url nextPageUrl previousPageUrl path', () => shaped(string)),
  // A page hands on to the list of its things what it doesn't know itself.
  '*': (call) => {
    // The call is repeated on the list, with `self` replaced, so that the method finds the items
    // and not the page.
    const all = items(call) ?? unknown
    return call.tracer.invoke(call.tracer.member(all, String(call.data), call.module), { ...call, self: all })
  },
})
