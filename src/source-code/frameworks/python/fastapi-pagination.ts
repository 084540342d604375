import type { JsonObject } from '../../../base/record'
import type { Contract } from '../../program/contract'
import type { Native, Tracing } from '../../program/natives'
import { oneOf, outside, shaped, type Typed, type Value } from '../../program/values'
import { integer, string } from '../../types/basics'
import { pythonTypes } from '../../types/python'
import { schemasOf } from '../../types/schemas'

// A package for long lists, `fastapi_pagination`: a route gives back one page, and its query says which.

const many = { ...integer, minimum: 1, maximum: 100, default: 50 }
const asked: Record<string, Record<string, JsonObject>> = {
  '': { page: { ...integer, minimum: 1, default: 1 }, size: many },
  LimitOffset: { limit: many, offset: { ...integer, minimum: 0, default: 0 } },
  Cursor: { cursor: string, size: many },
}

const ofPackage = /^fastapi_pagination\.(?:\w+\.)?(\w*?)(?:Params|Page)(?:\[\])?$/

/** The pages that values stand for: `response_model=Page[User]` */
const pages = new WeakMap<JsonObject, string>()

/** Notes what such a type of the package reads in the query. */
export function askForPage({ query }: Contract, path: string): void {
  const [, kind = 'none'] = ofPackage.exec(path) ?? []
  if (!Object.hasOwn(asked, kind)) return
  for (const [name, schema] of Object.entries(asked[kind]!)) {
    const input = query.get(name)
    if (!input.isDeclared) Object.assign(input, { schema, isDeclared: true })
  }
}

/** What the answer of a route is, if that is a page. */
export function pageIn(tracer: Tracing, model: Value | undefined, returns: Typed | undefined): string {
  const one = oneOf(model)
  if (one.is === 'shaped') return pages.get(one.schema) ?? ''
  const meaning = returns && !model ? tracer.meanings.of(returns) : undefined
  return meaning?.is === 'foreign' ? meaning.name : ''
}

const page =
  (name: 'Page' | 'LimitOffsetPage'): Native =>
  ({ tracer, args }) => {
    const schema = pythonTypes.wraps![name]!(schemasOf(tracer).ofValue(args[0]))
    pages.set(schema, `fastapi_pagination.${name}`)
    return shaped(schema)
  }

/** `Depends(pagination_ctx(Page))`: a class of the program's own says what it reads. */
const context: Native = ({ tracer, args, module }) => {
  const one = oneOf(args[0])
  const own = one.is === 'type' ? oneOf(tracer.member(one, '__params_type__', module)) : one
  return own.is === 'type' ? own : outside(one.is === 'outside' ? one.path : 'fastapi_pagination.Params')
}

export const paginationCalls: Record<string, Native> = {
  'fastapi_pagination.pagination_ctx': context,
  ...Object.fromEntries(
    ['', 'default.', 'links.'].map((home) => [`fastapi_pagination.${home}Page[]`, page('Page')]),
  ),
  ...Object.fromEntries(
    ['', 'limit_offset.', 'links.'].map((home) => [
      `fastapi_pagination.${home}LimitOffsetPage[]`,
      page('LimitOffsetPage'),
    ]),
  ),
}
