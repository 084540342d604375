/*
 * Reads the schemas a program gives to celebrate and ties each to the part of the request it
 * speaks of. The two public calls check nothing themselves: they return an outside value that
 * carries the schemas as its data, and a call of that value runs the entry under `check`. There
 * the segment names pick an input from the contract, and a 400 reply is noted.
 */
import type { Contract } from '../program/contract'
import { type Knowledge, methodsOf } from '../program/natives'
import { checked, objectShape, Shape } from '../program/shape'
import { type Input, membersOf, outside, text, unknown, type Value } from '../program/values'

// `celebrate({ [Segments.BODY]: Joi.object({ … }) })` stands before a handler, and refuses what doesn't fit.

const check = 'celebrate.check'
const places: Record<string, (contract: Contract) => Input> = {
  body: (contract) => contract.bodyAs('application/json'),
  query: ({ query }) => query,
  params: ({ path }) => path,
  headers: ({ header }) => header,
  cookies: ({ cookie }) => cookie,
}
const segments = { BODY: 'body', QUERY: 'query', PARAMS: 'params', HEADERS: 'headers', COOKIES: 'cookies' }

export const celebrates: Knowledge = {
  calls: {
    'celebrate.celebrate': ({ args: [schemas] }) => outside(check, { data: schemas }),
    // `celebrator({ reqContext: true }, { convert: true })({ … })`
    'celebrate.celebrator()': ({ args: [schemas] }) => outside(check, { data: schemas }),
    [check]: ({ tracer: { contract }, data }) => {
      for (const [segment, said] of membersOf(data as Value)) {
        // `{ page: Joi.number() }` is the same as `Joi.object({ page: Joi.number() })`.
        const schema = Shape.in(said)?.schema ?? objectShape(membersOf(said))
        // A segment with no entry in `places` gives undefined and is passed over, so the strings
        // in `segments` must stay equal to the keys there.
        const input = places[segment]?.(contract)
        if (input) checked({ is: 'input', input }, schema)
      }
      contract.reply({ status: '400' })
      return unknown
    },
  },
  members: methodsOf(
    ['celebrate.Segments'],
    Object.fromEntries(Object.entries(segments).map(([name, said]) => [name, () => text(said)])),
  ),
}
