/*
 * Turns the schemas given to validating middleware into what the contract says of a request. The
 * functions of the packages only pack their schemas by place, such as `body` or `query`, into an
 * outside value with the path `check`. Nothing is recorded until that value is called in turn:
 * then the `check` entry reads the packed data, applies the schemas to the contract's inputs and
 * adds the reply for a refusal. Another package needs only an entry that packs its schemas in the
 * same form.
 */
import type { Contract } from '../program/contract'
import { type Knowledge, methodsOf, type Native } from '../program/natives'
import { checked, objectShape, Shape, shapeValue } from '../program/shape'
import { type Input, membersOf, object, oneOf, outside, text, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { schemaIn } from './written-schemas'

// Middleware of packages that is made of schemas, `celebrate({ [Segments.BODY]: Joi.object({ … }) })`, stands before a
// handler and refuses what doesn't fit.

const check = 'request-schemas.check'
/**
 * Sits beside the places in the packed object. It has no entry in `places`, so the loop over them
 * passes it by and the status is read afterwards.
 */
const refusal = 'refusal'
/**
 * These are functions because the contract is at hand only when the check runs, and the body is
 * asked for as JSON only then.
 */
const places: Record<string, (contract: Contract) => Input> = {
  body: (contract) => contract.bodyAs('application/json'),
  query: ({ query }) => query,
  params: ({ path }) => path,
  headers: ({ header }) => header,
  cookies: ({ cookie }) => cookie,
}
/**
 * The values have to be keys of `places`: `[Segments.BODY]` becomes the key `body` in the object
 * that `celebrate` gets.
 */
const segments = { BODY: 'body', QUERY: 'query', PARAMS: 'params', HEADERS: 'headers', COOKIES: 'cookies' }

/** `validate({ body, query })` */
const ofParts: Native = ({ args: [schemas] }) => outside(check, { data: schemas })

/** The same with JSON Schemas that are written out. */
const ofWrittenParts: Native = ({ args: [schemas] }) =>
  outside(check, {
    data: object(
      [...membersOf(schemas)].map(([place, one]) => [
        place,
        shapeValue(check, new Shape(schemaIn(one) ?? {})),
      ]),
    ),
  })

/** `validateRequestBody(schema)` */
const ofPart =
  (place: string): Native =>
  ({ args: [schema = unknown], self }) => {
    // `createValidator({ statusCode: 422 })`
    const options = self?.is === 'outside' ? self.args?.[0] : undefined
    // The options were given one call earlier, so they are read from the arguments kept on the
    // receiver. A status of 422 is packed beside the schema; without one the check replies with
    // 400.
    const status = membersOf(options ?? unknown).get('statusCode')
    return outside(check, {
      data: object([[place, schema], ...(status ? [[refusal, status] as const] : [])]),
    })
  }

const zodPackage = ['zod-express-middleware', 'zod-express-middleware.default']
const joiPackage = ['express-joi-validation.createValidator()']

export const requestSchemas: Knowledge = {
  calls: {
    // `celebrator({ reqContext: true }, { convert: true })({ … })`
    ...each('celebrate.celebrate celebrate.celebrator()', ofParts),
    ...each('express-validation.validate express-zod-safe express-zod-safe.default', ofParts),
    'express-json-validator-middleware.Validator().validate': ofWrittenParts,
    ...methodsOf(zodPackage, {
      ...each('validateRequest processRequest', ofParts),
      ...each('validateRequestBody processRequestBody', ofPart('body')),
      ...each('validateRequestQuery processRequestQuery', ofPart('query')),
      ...each('validateRequestParams processRequestParams', ofPart('params')),
    }),
    ...methodsOf(
      joiPackage,
      Object.fromEntries(['body', 'query', 'params', 'headers'].map((name) => [name, ofPart(name)])),
    ),
    [check]: ({ tracer: { contract }, data }) => {
      for (const [segment, said] of membersOf(data as Value)) {
        const input = places[segment]?.(contract)
        const fields = membersOf(said)
        // `{ page: Joi.number() }` is the same as `Joi.object({ page: Joi.number() })`.
        const schema = Shape.in(said)?.schema ?? (fields.size > 0 ? objectShape(fields) : undefined)
        // A query or body whose schema can't be read leaves a gap in the contract. Other places,
        // and names that aren't places, are passed over without one.
        if (input && schema) checked({ is: 'input', input }, schema)
        else if (segment === 'query') contract.gaps.add('query-unknown')
        else if (segment === 'body') {
          contract.isBodyElsewhere = true
          contract.gaps.add('body-schema-unknown')
        }
      }
      // The reply is added even if no schema could be read. A status that isn't a constant counts
      // as not given.
      const status = oneOf(membersOf(data as Value).get(refusal))
      contract.reply({ status: status.is === 'constant' ? String(status.value) : '400' })
      return unknown
    },
  },
  members: methodsOf(
    ['celebrate.Segments'],
    Object.fromEntries(Object.entries(segments).map(([name, said]) => [name, () => text(said)])),
  ),
}
