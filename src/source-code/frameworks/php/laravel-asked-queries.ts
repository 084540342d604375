import { methodsOf, type Native } from '../../program/natives'
import { type Outside, oneOf, plainTextOf, texts, type Value } from '../../program/values'
import { queryOf } from './laravel-queries'

// `QueryBuilder::for(Order::class)->allowedFilters('name')`, as a package of Spatie has it: the address says what is
// looked for, and in which order.

/** `AllowedFilter::exact('id')`, or the name alone */
const namesIn = (args: readonly Value[]): string[] =>
  args.map(oneOf).flatMap((one) => {
    if (one.is === 'list') return namesIn(one.items)
    return plainTextOf(one.is === 'outside' ? (one as Outside).args?.[0] : one) ?? []
  })

const filtered: Native = ({ tracer, self, args }) => {
  for (const name of namesIn(args)) tracer.contract.query.get('filter').get(name).schema ??= texts
  return self
}

const reading =
  (name: string): Native =>
  ({ tracer, self }) => {
    tracer.contract.query.get(name).schema ??= texts
    return self
  }

export const askedQueries: Record<string, Native> = {
  'QueryBuilder.for': ({ tracer, args: [of] }) => queryOf({ self: of, tracer }),
  ...methodsOf(['laravel.Query'], {
    allowedFilters: filtered,
    allowedSorts: reading('sort'),
    allowedIncludes: reading('include'),
  }),
}
