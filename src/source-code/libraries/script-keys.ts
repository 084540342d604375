/*
 * Works out what a value looks like after a function has rewritten its keys as `snake_case` or
 * `camelCase`. For known packages the spelling is given; for the program's own functions
 * `spellingOf` infers it from their source text. Either way `write` turns the value into a schema,
 * `spelled` renames the properties throughout, and the result becomes a value again.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { FunctionCode } from '../code'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { asIs } from '../program/shape'
import { isKnown, type Located, shaped, type Value } from '../program/values'
import { each } from '../types/basics'
import { type Schemas, schemasOf } from '../types/schemas'

// Functions that spell the keys of whatever they are given in another way, also those of objects within.

const respelled = (name: string, how: Spelling) =>
  how === 'snake_case'
    ? name.replace(/(?<=[a-z\d])(?=[A-Z])/g, '_').toLowerCase()
    : name.replace(/_(\w)/g, (_, first: string) => first.toUpperCase())

type Spelling = 'snake_case' | 'camelCase'

const goesThrough = /\bObject\.(?:entries|keys)\(|\bmapKeys\(|\bfor \((?:const|let|var) \w+ in /
/**
 * These match plain source text, comments included. `toSnake` is tried first, so code with words
 * of both kinds counts as snake case.
 */
const toSnake = /to_?snake|snake_?(?:case|keys?|ize)|decameli[sz]e/i
const toCamel = /to_?camel|camel_?(?:case|keys?|i[sz]e)/i

/**
 * Kept per function for as long as its code lives. `undefined` is an answer as well, so ask with
 * `has` and not by the value.
 */
const found = new WeakMap<FunctionCode, Spelling | undefined>()

/** How one of the program's own functions spells them: it goes through keys and calls itself, or hands on what it got. */
function spellingOf(tracer: Tracing, to: Located<'function'>, depth = 0): Spelling | undefined {
  const { code, scope } = to
  if (found.has(code)) return found.get(code)
  // Set before the source is read, so functions that hand on to one another in a circle find an
  // answer and end.
  found.set(code, undefined)
  if (code.lastLine - code.line > mostLines || depth > 2) return undefined
  const read = (one: FunctionCode) => tracer.program.excerpt(scope.module.path, one.line, one.lastLine)
  const source = read(code)
  const name = code.name || to.name || ''
  const first = code.parameters[0]?.name ?? ''
  const called = Array.from(source.matchAll(/\b(\w+)\(\s*(\w*)/g), ([, of, given]) => ({ of: of!, given }))
  const helpers = called.flatMap(({ of, given }) => {
    const one = of === name ? undefined : scope.module.scope.names.get(of)
    return one?.is === 'function' ? [{ one, given }] : []
  })
  const isDeep = called.filter(({ of }) => of === name).length > 0 && goesThrough.test(source)
  const words = [source, ...helpers.map(({ one }) => read(one.code))].join('\n')
  const own = toSnake.test(words) ? 'snake_case' : toCamel.test(words) ? 'camelCase' : undefined
  // For `send(body)` that calls `snakeKeys(body)`, the first word in the call equals the first
  // parameter, so the spelling of `snakeKeys` counts for `send`; the next line reads it from
  // `found`.
  const handed = helpers.find(({ one, given }) => given === first && spellingOf(tracer, one, depth + 1))
  const spelling = isDeep ? own : handed && found.get(handed.one.code)
  found.set(code, spelling)
  return spelling
}
const mostLines = 60

function spelled(
  schemas: Schemas,
  schema: JsonObject,
  how: Spelling,
  known: Map<string, JsonObject>,
): JsonObject {
  const within = (one: unknown) => (isRecord(one) ? spelled(schemas, one, how, known) : one)
  const { $ref } = schema
  if (typeof $ref === 'string') {
    const write = () => spelled(schemas, schemas.resolved(schema), how, known)
    // `known` lets a `$ref` that is met again use the schema declared before. One that refers to
    // itself ends only if the callback runs before `write`.
    return known.get($ref) ?? schemas.declared($ref.split('/').at(-1)!, (one) => known.set($ref, one), write)
  }
  const parts = ['items', 'additionalProperties'].filter((name) => isRecord(schema[name]))
  const lists = ['anyOf', 'oneOf', 'allOf', 'prefixItems'].filter((name) => Array.isArray(schema[name]))
  // Makes a new schema and leaves the given one alone. `required` is renamed along with
  // `properties`, else `createdAt` would be demanded where only `created_at` exists.
  return {
    ...schema,
    ...Object.fromEntries(parts.map((name) => [name, within(schema[name])])),
    ...Object.fromEntries(lists.map((name) => [name, listOf(schema[name]).map(within)])),
    ...(schema.properties !== undefined && {
      properties: Object.fromEntries(
        Object.entries(recordOf(schema.properties)).map(([name, one]) => [respelled(name, how), within(one)]),
      ),
    }),
    ...(schema.required !== undefined && {
      required: listOf(schema.required).map((name) => respelled(String(name), how)),
    }),
  }
}

function write({ tracer }: Call, value: Value, how: Spelling): Value {
  const schemas = schemasOf(tracer)
  return asIs(shaped(spelled(schemas, schemas.ofValue(value), how, new Map())))
}

const writes =
  (how: Spelling): Native =>
  (call) => {
    const [value] = call.args
    return value && isKnown(value) ? write(call, value, how) : value
  }

export const keyLibrary: Knowledge = {
  calls: {
    'program.called': (call) => {
      const [value] = call.args
      const how =
        value && isKnown(value) ? spellingOf(call.tracer, call.data as Located<'function'>) : undefined
      // Gives `undefined` when no spelling was found, whereas `writes` hands back the value.
      return how && value ? write(call, value, how) : undefined
    },
    ...each('snakecase-keys snakecase-keys.default humps.decamelizeKeys', writes('snake_case')),
    ...each('camelcase-keys camelcase-keys.default humps.camelizeKeys', writes('camelCase')),
  },
}
