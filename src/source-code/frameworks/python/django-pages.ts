/*
 * Works out what a paginated Django or REST framework view answers with, turning the schema of a
 * list into the schema of one page of it. `pageKnowledge` gives the tracer results for paginator
 * calls and members, and its `paginate_queryset` and `get_paginated_response` entries both rest on
 * `pagerOf`, so they agree on whether a view has pages. `paged` wraps the item schema and also
 * writes the page parameters into the query of `tracer.contract`, so calling it changes the
 * contract as well as giving a result.
 */
import type { JsonObject } from '../../../base/record'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, integer, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import { classNamed } from './django-authentication'
import { attribute, foreignBases, nameOf, typeOf, type View } from './django-classes'
import { settingsOf } from './django-settings'
import { type MadeResponse, responseIn } from './responses'

// Long lists come in pages where a view, or the settings, say so.

const link: JsonObject = { type: ['string', 'null'], format: 'uri' }
const classes = 'PageNumberPagination LimitOffsetPagination CursorPagination BasePagination'
  .split(' ')
  .map((name) => `rest_framework.pagination.${name}`)

/** What classes of pages know of the page that is being written. */
export const pageKnowledge: Knowledge = {
  calls: {
    // `Paginator(orders, 10).get_page(number)` are some of them.
    'django.core.paginator.Paginator': ({ args }) => outside('django.paginator', { data: args[0] }),
    ...each('django.paginator.get_page django.paginator.page', (({ self }) =>
      self?.is === 'outside' ? (self.data as Value) : unknown) as Native),
    ...each('list.has_next list.has_previous list.has_other_pages', () => shaped(boolean)),
    ...each('list.next_page_number list.previous_page_number', () => shaped(integer)),
    'any.get_paginated_response': (call) => pagedResponse(call),
    // `if page is not None: …`: there is one where the view, or the settings, say so.
    'any.paginate_queryset': ({ tracer, self, args: [all = unknown] }) => {
      const view = typeOf(tracer, oneOf(self))
      if (view.is !== 'type') return all
      // A sure null, not merely an unknown value, lets a test such as `page is not None` be
      // decided, so the branch without pages can be followed.
      if (!pagerOf(tracer, view)) return { is: 'constant', value: null, isSure: true }
      const one = oneOf(all)
      return one.is === 'list' ? { ...one, isSure: true } : all
    },
    ...methodsOf(
      ['any', ...classes],
      each('get_next_link get_previous_link', () => shaped(link)),
    ),
  },
  members: {
    ...methodsOf(classes, {
      page: () => outside('django.page'),
      ...each('count limit offset', () => shaped(integer)),
    }),
    ...each('django.page.paginator list.paginator', () => outside('django.paginator')),
    'list.object_list': (self) => self,
    ...each(
      'django.page.number django.paginator.count django.paginator.num_pages django.paginator.per_page',
      () => shaped(integer),
    ),
  },
}

/** How each class of the framework asks for a page, and what stands around the things on it. */
const kinds: Record<string, { asks: Record<string, string>; around: string; schema: JsonObject }> = {
  PageNumberPagination: {
    asks: { page_query_param: 'page' },
    around: 'count next previous',
    schema: integer,
  },
  LimitOffsetPagination: {
    asks: { limit_query_param: 'limit', offset_query_param: 'offset' },
    around: 'count next previous',
    schema: integer,
  },
  'edx_rest_framework_extensions.paginators.DefaultPagination': {
    asks: { page_query_param: 'page', page_size_query_param: 'page_size' },
    around: 'count num_pages current_page start next previous',
    schema: integer,
  },
  CursorPagination: { asks: { cursor_query_param: 'cursor' }, around: 'next previous', schema: string },
}

/** The class that makes pages for a view, if there are any. */
function pagerOf(tracer: Tracing, view: View): Value | undefined {
  const settings = membersOf(settingsOf(tracer))
  // `pagination_class = None` on a view is a constant, not undefined, so `??` keeps it and the
  // settings are not asked; the null test below then means no pages.
  const said = attribute(tracer, view, 'pagination_class') ?? settings.get('DEFAULT_PAGINATION_CLASS')
  const own = said && oneOf(classNamed(tracer, said, view.module))
  if (!own || (own.is === 'constant' && own.value === null)) return undefined
  const ofPages = (name: string) => (own.is === 'type' ? attribute(tracer, own, name) : undefined)
  // The class's own size comes before the setting. `page_size = None` counts as found, so
  // `hasNone` becomes true even where the settings have a `PAGE_SIZE`. With no size anywhere, it
  // is true only if the settings are known whole.
  const size = ofPages('page_size') ?? ofPages('default_limit') ?? settings.get('PAGE_SIZE')
  // Without a size there are no pages, whatever the settings name beside it.
  const hasNone = size ? size.is === 'constant' && !size.value : isToldWhole(settingsOf(tracer))
  const kind = kindOf(tracer, own)
  const isSized = kind?.asks.page_size_query_param ?? plainTextOf(ofPages('page_size_query_param'))
  // Pages are given up only for a known kind without a size. A class of unknown kind is kept, as
  // is one whose size the request can name, since either may still make pages.
  return hasNone && kind && !isSized ? undefined : own
}

function kindOf(tracer: Tracing, pages: Value): (typeof kinds)[string] | undefined {
  const names = pages.is === 'type' ? foreignBases(tracer, pages) : [nameOf(pages)]
  // The full name is tried before its last part, so the `edx_rest_framework_extensions` class is
  // found by its whole key and `rest_framework.pagination.CursorPagination` by `CursorPagination`.
  // The first base that matches wins.
  return names.map((name) => kinds[name] ?? kinds[name.split('.').at(-1)!]).find(Boolean)
}

/** What a page of these holds; the words that ask for one are added to the query. */
export function paged(tracer: Tracing, view: View, items: JsonObject): JsonObject {
  const own = pagerOf(tracer, view)
  if (!own) return items
  const kind = kindOf(tracer, own)
  const ofPages = (name: string) => (own.is === 'type' ? attribute(tracer, own, name) : undefined)
  const sized = plainTextOf(ofPages('page_size_query_param'))
  const { query } = tracer.contract
  const { asks, around, schema } = kind ?? { asks: {}, around: '', schema: integer }
  // With `page_query_param = 'p'` on the class, the query gets `p`; without it, the usual `page`.
  // This runs before the early returns below, so classes that write their own response still get
  // their parameters.
  for (const [name, usual] of Object.entries(asks))
    query.get(plainTextOf(ofPages(name)) ?? usual).schema = schema
  if (sized) query.get(sized).schema = integer
  const written = own.is === 'type' ? writtenBy(tracer, own, items) : undefined
  if (written) return written
  // The shape around the items can't be told for an unknown kind, so the schema is marked
  // incomplete rather than guessed.
  if (!kind) return { 'x-discovery-incomplete': ['type'] }
  // `count next previous` gives an integer and two links. All are required along with `results`,
  // because a missing neighbour page is a null link, not an absent key.
  const parts = around.split(' ').map((name) => [name, /^(?:next|previous)$/.test(name) ? link : integer])
  return {
    type: 'object',
    properties: { ...Object.fromEntries(parts), results: items },
    required: [...around.split(' '), 'results'],
  }
}

const isToldWhole = (settings: Value | undefined): boolean => {
  const one = oneOf(settings)
  return one.is === 'object' && !one.open && !one.like
}

/** A class of pages may write its own: `return Response({'total': …, 'items': data})`. */
function writtenBy(tracer: Tracing, pages: Located<'type'>, items: JsonObject): JsonObject | undefined {
  const method = methodNamed(tracer, pages, 'get_paginated_response')
  // The item schema goes in as the method's `data` argument, so it comes out wherever the class
  // puts it, under `items` for instance.
  const response = method && responseIn(oneOf(tracer.call(method, [shaped(items)], pages.module)))
  return response?.value && schemasOf(tracer).ofValue(response.value)
}

/** `return self.get_paginated_response(serializer.data)` */
const pagedResponse: Native = ({ tracer, self, args: [data = unknown] }) => {
  const view: Value = typeOf(tracer, oneOf(self))
  if (view.is !== 'type') return undefined
  const value = shaped(paged(tracer, view, schemasOf(tracer).ofValue(data)))
  return outside('response', { data: { value, mediaType: 'application/json' } satisfies MadeResponse })
}
