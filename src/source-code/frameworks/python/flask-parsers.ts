import type { JsonObject } from '../../../base/record'
import { choicesIn } from '../../libraries/python-options'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  type Input,
  isTrue,
  itemsOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, boolean, each, format, integer, number, string } from '../../types/basics'

// `parser = reqparse.RequestParser(); parser.add_argument('name', required=True); args = parser.parse_args()`

/** The arguments that it reads, by their names. */
export type Parser = Map<string, Call>

const path = 'flask.parser'
const made = (parser: Parser): Value => outside(path, { data: parser })

export const parserIn = (value: Value | undefined): Parser | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === path ? (one.data as Parser) : undefined
}

const types: Record<string, JsonObject> = {
  ...each('str url regex', string),
  ...each('int natural positive int_range', integer),
  float: number,
  ...each('bool boolean', boolean),
  ...each('date', format('date')),
  ...each('datetime datetime_from_iso8601 datetime_from_rfc822', format('date-time')),
  email: format('email'),
  ...each('dict', { type: 'object' }),
  list: { type: 'array', items: {} },
  FileStorage: binary,
}

/** Without a type it is a text; a function of the program's own may make anything of it. */
function schemaOf({ named }: Call): JsonObject {
  const type = named.has('type') ? oneOf(named.get('type')) : undefined
  const name = type?.is === 'outside' ? type.path.replace(/\(\)$/, '').split('.').at(-1)! : ''
  const plain = type ? (Object.hasOwn(types, name) ? types[name]! : {}) : string
  const help = plainTextOf(named.get('help'))
  const one = { ...plain, ...choicesIn(named.get('choices')) }
  const isList = /^(?:append|split)$/.test(plainTextOf(named.get('action')) ?? '')
  return { ...(isList ? { type: 'array', items: one } : one), ...(help && { description: help }) }
}

const headers = 'headers'

/** Where it looks for an argument; without a word on that, in the body or, where there is none, in the query. */
function placeOf({ contract }: Tracing, { named }: Call): Input {
  const said = named.get('location')
  const all = said?.is === 'list' ? itemsOf(said).map(plainTextOf) : [plainTextOf(said)]
  const hasBody = /^(?:POST|PUT|PATCH)$/.test(contract.method)
  if (all.includes('args')) return contract.query
  if (all.includes(headers)) return contract.header
  if (all.includes('cookies')) return contract.cookie
  if (all.includes('files')) return contract.bodyAs('multipart/form-data')
  if (all.includes('form'))
    return contract.bodyTypes.size > 0 ? contract.body : contract.bodyAs('application/x-www-form-urlencoded')
  if (all.includes('json') || hasBody) return contract.bodyAs('application/json')
  return contract.query
}

/** Notes all that it reads of a request; gives that by the names that the program uses. */
export function readParser(tracer: Tracing, parser: Parser): Value {
  const members = [...parser].map(([name, call]): [string, Value] => {
    const input = placeOf(tracer, call).get(name)
    input.schema = schemaOf(call)
    input.isDeclared = true
    input.required = isTrue(call.named.get('required'))
    return [plainTextOf(call.named.get('dest')) ?? name, { is: 'input', input }]
  })
  return object(members)
}

const make: Native = () => made(new Map())

const add: Native = (call) => {
  const name = plainTextOf(call.args[0] ?? call.named.get('name'))
  if (name) parserIn(call.self)?.set(name, call)
  return call.self
}

/** @param routers what a program adds routes to, by the names that they have here */
export const parserCalls = (routers: readonly string[]): Record<string, Native> => ({
  ...each(
    ['flask_restful', 'flask_restx', 'flask_restplus']
      .flatMap((home) => [`${home}.reqparse.RequestParser`, `${home}.RequestParser`])
      .join(' '),
    make,
  ),
  ...methodsOf(routers, { parser: make }),
  ...methodsOf([path], {
    ...each('add_argument replace_argument', add),
    copy: ({ self }) => made(new Map(parserIn(self))),
    remove_argument: ({ self, args }) => {
      parserIn(self)?.delete(plainTextOf(args[0]) ?? '')
      return self
    },
    parse_args: ({ self, tracer }) => {
      const parser = parserIn(self)
      return parser ? readParser(tracer, parser) : unknown
    },
  }),
})
