/*
 * Traces validation chains on a request and writes what they demand into the inputs of the
 * contract. A chain is an outside value whose data is a `Check`. Validator steps hand on a changed
 * copy of it, and the contract learns of the check when `run` finds the input and sets its schema
 * and whether it is required. `checkSchema` builds the same chains by sending the keys of its
 * object through the same `steps` table, so a step added there serves both forms.
 */
import type { JsonObject } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  type Input,
  isFalse,
  isTrue,
  itemsOf,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'

/** What is asked of one member of a request: `body('email').isEmail()`. */
interface Check {
  place: string
  /** `address.street`, `tags.*` */
  name: string
  schema: JsonObject
  isOptional: boolean
}

const path = 'express-validator.chain'
/**
 * The data of the call itself goes first; the value that the method was called on is looked at
 * when there is none.
 */
const checkIn = ({ self, data }: Call): Check => {
  const one = oneOf(self)
  return (data ?? (one.is === 'outside' && one.data)) as Check
}

const begin =
  (place: string): Native =>
  ({ args }) => {
    // A list of names makes one chain for each: `body(['email', 'name'])` gives two, joined as
    // `either`. Names without plain text are dropped, and with none left the result is undefined.
    const names = args[0]?.is === 'list' ? args[0].items : args.slice(0, 1)
    const checks = names.flatMap((one) => {
      const name = plainTextOf(one)
      return name ? [outside(path, { data: { place, name, schema: string, isOptional: false } })] : []
    })
    return checks.length > 1 ? { is: 'either', of: checks } : checks[0]
  }

const changed =
  (change: (check: Check, options: ReadonlyMap<string, Value>, call: Call) => Partial<Check>): Native =>
  (call) => {
    const check = checkIn(call)
    // The new fields go over a copy, so a chain that is kept and extended in two ways doesn't mix
    // them.
    return outside(path, { data: { ...check, ...change(check, membersOf(call.args[0]), call) } })
  }

/**
 * `least` and `most` are the schema keywords that `min` and `max` turn into: `isInt({ min: 1, max:
 * 9 })` adds `minimum: 1` and `maximum: 9`. The old `type` is taken out first, while other
 * keywords set by earlier steps stay unless they are set again.
 */
const is = (schema: JsonObject, least = '', most = ''): Native =>
  changed(({ schema: { type: _, ...before } }, options) => {
    const limits = [
      [least, options.get('min')],
      [most, options.get('max')],
    ] as const
    const said = limits.flatMap(([name, value]) => {
      const one = oneOf(value)
      // A limit is left out if the validator has no keyword for it or its value isn't a known
      // constant.
      return name && one.is === 'constant' ? [[name, one.value]] : []
    })
    return { schema: { ...before, ...schema, ...Object.fromEntries(said) } }
  })

function inputFor({ contract }: Call['tracer'], { place, name }: Check): Input {
  const usual = /^(?:POST|PUT|PATCH)$/.test(contract.method) ? 'body' : 'query'
  // `check` names no place, so a path variable of that name wins and the method decides otherwise:
  // `check('page')` means the query on a GET and the body on a POST.
  const where = place !== 'check' ? place : contract.variables.includes(name) ? 'path' : usual
  const start = where === 'body' ? contract.bodyAs('application/json') : contract[where as 'query']
  // `tags.*` becomes `get('tags').any`, so the schema lands on the items and not on the list.
  return name.split('.').reduce((input, part) => (part === '*' ? input.any : input.get(part)), start)
}

/** The request comes. */
const run: Native = (call) => {
  const check = checkIn(call)
  const input = inputFor(call.tracer, check)
  input.schema = check.schema
  input.required = !check.isOptional
  return unknown
}

const steps: Record<string, Native> = {
  run,
  optional: changed(({ schema }, options) => ({
    isOptional: true,
    schema:
      isTrue(options.get('nullable')) || plainTextOf(options.get('values')) === 'null'
        ? orNull(schema)
        : schema,
  })),
  isInt: is(integer, 'minimum', 'maximum'),
  ...each('isFloat isDecimal isNumeric', is(number, 'minimum', 'maximum')),
  isLength: is(string, 'minLength', 'maxLength'),
  isBoolean: is(boolean),
  isEmail: is(format('email')),
  isUUID: is(format('uuid')),
  isURL: is(format('uri')),
  isDate: is(format('date')),
  isISO8601: is(format('date-time')),
  isArray: is({ type: 'array' }, 'minItems', 'maxItems'),
  isObject: is({ type: 'object' }),
  isIn: changed(({ schema }, _, { args }) => {
    const choices = itemsOf(args[0]).map(plainTextOf)
    // One choice that can't be read leaves the schema as it was, because an enum of the others
    // would shut out a value that the program accepts.
    return choices.includes(undefined) ? {} : { schema: { ...schema, enum: choices } }
  }),
  ...each(
    'bail custom customSanitizer default escape equals exists if isAlpha isAlphanumeric isCreditCard isMobilePhone isMongoId isPostalCode isString isStrongPassword matches normalizeEmail not notEmpty toArray toBoolean toDate toFloat toInt toLowerCase trim unescape withMessage',
    (({ self }) => self) as Native,
  ),
}

/** `checkSchema({ age: { in: ['body'], isInt: true, optional: true } })` */
const bySchema: Native = (call) => {
  const usual = allIn(call.args[1])
  const checks = [...membersOf(call.args[0])].flatMap(([name, said]) => {
    const parts = membersOf(said)
    // The first place that the field itself names wins, then the first of the second argument,
    // then `check`.
    const [place = 'check'] = [...allIn(parts.get('in')), ...usual]
    const start = outside(path, {
      data: { place: places[place] ?? place, name, schema: string, isOptional: false } satisfies Check,
    })
    return [...parts].reduce<Value>((self, [step, how]) => {
      // `hasOwn` keeps a key such as `toString` from finding an inherited function. `run` is left
      // out because it returns `unknown`, which would end the chain. Keys that are no steps, like
      // `in`, pass the chain on unchanged.
      const does = Object.hasOwn(steps, step) && step !== 'run' && !isFalse(how) ? steps[step]! : undefined
      const options = membersOf(how).get('options')
      // `isInt: { options: { min: 1 } }` hands over the inner object, while `optional: { nullable:
      // true }` is handed over whole.
      return does?.({ ...call, self, args: [options ?? how] }) ?? self
    }, start)
  })
  return list(checks)
}
const allIn = (value: Value | undefined): string[] =>
  (value?.is === 'list' ? value.items : value ? [value] : []).flatMap((one) => plainTextOf(one) ?? [])
const places: Record<string, string> = { params: 'path', headers: 'header', cookies: 'cookie' }

/**
 * Calling a chain does the same as its `run`. `matchedData` gives the whole body if the contract
 * has body types by then, and the query otherwise.
 */
export const requestChecks: Knowledge = {
  calls: {
    'express-validator.checkSchema': bySchema,
    ...Object.fromEntries(
      Object.entries({ body: 'body', query: 'query', param: 'path', header: 'header', cookie: 'cookie' }).map(
        ([name, place]) => [`express-validator.${name}`, begin(place)],
      ),
    ),
    'express-validator.check': begin('check'),
    'express-validator.matchedData': ({ tracer: { contract } }) => ({
      is: 'input',
      input: contract.bodyTypes.size > 0 ? contract.body : contract.query,
    }),
    [path]: run,
    ...methodsOf([path], steps),
  },
}
