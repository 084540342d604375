import type { JsonObject } from '../../base/record'
import { boolean, each, int64, integer } from './basics'

// Pages of the packages that most stores of Java have.

const page = (items: string, more: JsonObject) => (of: JsonObject) => ({
  type: 'object',
  properties: { [items]: { type: 'array', items: of }, ...more },
})

const ofMybatis = page('records', { total: int64, size: int64, current: int64, pages: int64 })

export const javaPages = {
  ...each(
    'Page Slice',
    page('content', {
      number: integer,
      size: integer,
      numberOfElements: integer,
      totalElements: int64,
      totalPages: integer,
      first: boolean,
      last: boolean,
      empty: boolean,
    }),
  ),
  IPage: ofMybatis,
  'com.baomidou.mybatisplus.extension.plugins.pagination.Page': ofMybatis,
  PageInfo: page('list', {
    total: int64,
    ...each('pageNum pageSize size pages prePage nextPage navigatePages', integer),
    ...each('navigateFirstPage navigateLastPage', integer),
    ...each('startRow endRow', int64),
    navigatepageNums: { type: 'array', items: integer },
    ...each('isFirstPage isLastPage hasPreviousPage hasNextPage', boolean),
  }),
}
