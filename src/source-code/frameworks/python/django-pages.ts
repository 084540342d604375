import type { JsonObject } from '../../../base/record'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  type Located,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { each, integer } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import { attribute, basesOf, namesIn, typeOf, type View } from './django-classes'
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
    'any.get_paginated_response': (call) => pagedResponse(call),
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
    'django.page.paginator': () => outside('django.paginator'),
    ...each(
      'django.page.number django.paginator.count django.paginator.num_pages django.paginator.per_page',
      () => shaped(integer),
    ),
  },
}

/** What a page of these holds; the words that ask for one are added to the query. */
export function paged(tracer: Tracing, view: View, items: JsonObject): JsonObject {
  const own = attribute(tracer, view, 'pagination_class')
  const how = own
    ? (own.is === 'type' ? basesOf(tracer, own) : namesIn(list([own]))).at(0)
    : plainTextOf(membersOf(settingsOf(tracer)).get('DEFAULT_PAGINATION_CLASS'))
  if (!how) return items
  const { query } = tracer.contract
  for (const name of how.endsWith('PageNumberPagination') ? ['page'] : ['limit', 'offset'])
    query.get(name).schema = integer
  const size = own?.is === 'type' ? plainTextOf(attribute(tracer, own, 'page_size_query_param')) : undefined
  if (size) query.get(size).schema = integer
  const written = own?.is === 'type' ? writtenBy(tracer, own, items) : undefined
  if (written) return written
  return {
    type: 'object',
    properties: { count: integer, next: link, previous: link, results: items },
    required: ['count', 'results'],
  }
}

/** A class of pages may write its own: `return Response({'total': …, 'items': data})`. */
function writtenBy(tracer: Tracing, pages: Located<'type'>, items: JsonObject): JsonObject | undefined {
  const method = methodNamed(tracer, pages, 'get_paginated_response')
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
