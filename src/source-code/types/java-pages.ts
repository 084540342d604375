import { isRecord, type JsonObject } from '../../base/record'
import { boolean, each, int64, integer, string } from './basics'
import { allWritten } from './given'
import type { Habits } from './rules'

// Pages of the packages that most stores of Java have.

/** `"_links": { "self": { "href": "/cars/1" } }` */
const links: JsonObject = {
  type: 'object',
  additionalProperties: { type: 'object', properties: { href: string } },
}
/** What a class has that builds on one of Spring's for resources with links. */
export const linked: JsonObject = { type: 'object', properties: { _links: links } }

/** Each kind of item has a name there: `carList`. */
const embedded = (more: JsonObject) => (of: JsonObject) => ({
  type: 'object',
  properties: {
    _embedded: { type: 'object', additionalProperties: { type: 'array', items: of } },
    _links: links,
    ...more,
  },
})

const whole = (properties: JsonObject) => allWritten({ type: 'object', properties })
const sort = whole(each('empty sorted unsorted', boolean))

/** Where a program writes each `long` as a text, those of a package are, too. */
const withLongs = (of: JsonObject, long: JsonObject): JsonObject =>
  Object.fromEntries(
    Object.entries(of).map(([name, one]) => [
      name,
      one === int64 ? long : isRecord(one) ? withLongs(one, long) : one,
    ]),
  )

const page =
  (items: string, more: JsonObject) =>
  (of: JsonObject, { long }: Habits['instead'] = {}) =>
    whole({ [items]: { type: 'array', items: of }, ...(long ? withLongs(more, long) : more) })

const ofMybatis = page('records', { total: int64, size: int64, current: int64, pages: int64 })

const ofSlice: JsonObject = {
  pageable: whole({
    pageNumber: integer,
    pageSize: integer,
    offset: int64,
    ...each('paged unpaged', boolean),
    sort,
  }),
  sort,
  ...each('number size numberOfElements', integer),
  ...each('first last empty', boolean),
}

const metadata = whole(each('size number totalElements totalPages', int64))

const envelope = (more: JsonObject) => (of: JsonObject) => ({
  type: 'object',
  properties: { ...more, data: of },
})

/** By the packages that have them; where several have one of a name, the first is the usual one. */
export const javaPages = {
  'com.baomidou.mybatisplus.extension.api.R': envelope({ code: int64, msg: string }),
  'org.springframework.data.domain.Page': page('content', {
    ...ofSlice,
    totalElements: int64,
    totalPages: integer,
  }),
  'org.springframework.data.domain.PageImpl': page('content', {
    ...ofSlice,
    totalElements: int64,
    totalPages: integer,
  }),
  'org.springframework.data.domain.Slice': page('content', ofSlice),
  'org.springframework.hateoas.EntityModel': (of: JsonObject) => ({ allOf: [of, linked] }),
  'org.springframework.hateoas.CollectionModel': embedded({}),
  'org.springframework.hateoas.PagedModel': embedded({ page: metadata }),
  'org.springframework.data.web.PagedModel': page('content', { page: metadata }),
  'com.baomidou.mybatisplus.core.metadata.IPage': ofMybatis,
  'com.baomidou.mybatisplus.extension.plugins.pagination.Page': ofMybatis,
  // It is a list, whatever else it knows.
  'com.github.pagehelper.Page': (of: JsonObject) => ({ type: 'array', items: of }),
  'com.github.pagehelper.PageSerializable': page('list', { total: int64 }),
  'com.github.pagehelper.PageInfo': page('list', {
    total: int64,
    ...each('pageNum pageSize size pages prePage nextPage navigatePages', integer),
    ...each('navigateFirstPage navigateLastPage', integer),
    ...each('startRow endRow', int64),
    navigatepageNums: { type: 'array', items: integer },
    ...each('isFirstPage isLastPage hasPreviousPage hasNextPage', boolean),
  }),
}
