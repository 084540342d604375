/*
 * Reads the types that `drf-spectacular` decorators state for fields and views. `documentedField`
 * and `documentedView` look for their mark by name, evaluate its arguments in the module's scope
 * and let `documentedType` turn each value into a JSON schema. `OpenApiResponse` is kept as an
 * outside value with a map of its arguments, which `documentedView` recognises by the same path
 * and opens again.
 */
import { isRecord, type JsonObject } from '../../base/record'
import type { Mark } from '../code'
import { basicSchema } from '../program/holding'
import type { Knowledge, Native, Tracing } from '../program/natives'
import { objectShape, Shape, shapeValue } from '../program/shape'
import { allOf, type Module, membersOf, oneOf, outside, plainTextOf, type Value } from '../program/values'
import { binary, boolean, each, format, integer, number, string } from '../types/basics'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { plainValue } from './written-schemas'

// What programs tell `drf-spectacular`, which documents them, of what their code leaves open.

const types: Record<string, JsonObject> = {
  ...each('STR REGEX', string),
  ...each('INT INT32 INT64', integer),
  ...each('NUMBER FLOAT DOUBLE', number),
  ...each('DECIMAL', format('decimal')),
  BOOL: boolean,
  DATETIME: format('date-time'),
  DATE: format('date'),
  TIME: format('time'),
  UUID: format('uuid'),
  ...each('URI URI_REF', format('uri')),
  EMAIL: format('email'),
  BINARY: binary,
  BYTE: format('byte'),
  OBJECT: { type: 'object' },
}

/** `OpenApiTypes.INT`, `str`, `serializers.CharField()`, `OrderSerializer(many=True)`, `{'type': 'string'}` */
function documentedType(tracer: Tracing, value: Value | undefined, module: Module): JsonObject | undefined {
  const one = oneOf(value)
  const shape = Shape.in(one)
  if (shape) return shape.schema
  // An object written out counts as a schema if it has a `type`; without one it falls through to
  // the checks below.
  const plain = one.is === 'object' && !one.type ? plainValue(one) : undefined
  if (isRecord(plain) && plain.type !== undefined) return plain
  if (one.is === 'outside') {
    // `OpenApiTypes.INT` gives the name `INT`; a path without `OpenApiTypes` gives an empty name
    // and is left to `basicSchema`.
    const [, name = ''] = /\bOpenApiTypes\.(\w+)$/.exec(one.path) ?? []
    const known = types[name] ?? basicSchema(one.path, 'python')
    if (known || !/\.(?:serializers|fields)\.\w+$/.test(one.path)) return known
    // `serializers.CharField` may be named without being called. Calling it with no arguments
    // yields the value that bears its shape.
    return Shape.in(tracer.call(one, [], module))?.schema
  }
  const schema = one.is === 'type' || one.is === 'list' ? schemasOf(tracer).ofValue(one) : {}
  // An empty schema says nothing, so it is reported as `undefined` and not as a type.
  return isEmpty(schema) ? undefined : schema
}

/** `@extend_schema_field(OpenApiTypes.INT)` above a method, or a class, that makes a field */
export function documentedField(
  tracer: Tracing,
  marks: readonly Mark[],
  module: Module,
): JsonObject | undefined {
  const said = marks.find(({ name }) => /(?:^|\.)extend_schema_field$/.test(name))?.args[0]?.value
  return said && documentedType(tracer, tracer.evaluate(said, module.scope), module)
}

export interface Documented {
  status: string
  description?: string | undefined
  schema?: JsonObject | undefined
}

const response = 'drf_spectacular.utils.OpenApiResponse()'

/** `@extend_schema(request=OrderSerializer, responses={200: OrderSerializer, 404: OpenApiResponse(description='…')})` */
export function documentedView(
  tracer: Tracing,
  marks: readonly Mark[],
  module: Module,
): { request?: JsonObject | undefined; responses: Documented[] } {
  // Without the mark there are no arguments: `request` is then `undefined` and `responses` is
  // empty.
  const args = marks.find(({ name }) => /(?:^|\.)extend_schema$/.test(name))?.args ?? []
  const said = (name: string) => {
    const value = args.find((one) => one.name === name)?.value
    return value && tracer.evaluate(value, module.scope)
  }
  const answers = said('responses')
  const listed = [...membersOf(answers)].flatMap(([key, value]): [string, Value][] => {
    // Both `200` and `(200, 'application/json')` give the status `200`; a key that does not start
    // with such a number, like `default`, is dropped.
    const status = /^\(?([1-5]\d\d)\b/.exec(key)?.[1]
    return status ? [[status, value]] : []
  })
  // `responses=OrderSerializer` has no statuses, so the whole value is taken as the answer to 200.
  // Where `responses` is absent, nothing is made up.
  const all: [string, Value][] = listed.length > 0 || !answers ? listed : [['200', answers]]
  return {
    request: documentedType(tracer, said('request'), module),
    responses: all.map(([status, value]) => {
      const one = allOf(value)[0]
      // The path was set by the `OpenApiResponse` call below, which is what makes the cast to a
      // map hold.
      const about =
        one?.is === 'outside' && one.path === response ? (one.data as ReadonlyMap<string, Value>) : undefined
      return {
        status,
        description: plainTextOf(about?.get('description')),
        schema: documentedType(tracer, about ? about.get('response') : value, module),
      }
    }),
  }
}

/**
 * `fields` is the second positional argument of `inline_serializer`, after the name.
 */
const inline: Native = ({ args, named }) => {
  const schema = objectShape(membersOf(named.get('fields') ?? args[1]))
  const isMany = oneOf(named.get('many')).is === 'constant'
  return shapeValue('django.serializer', new Shape(isMany ? { type: 'array', items: schema } : schema))
}

/**
 * A positional first argument of `OpenApiResponse` is stored under `response`, the key that the
 * named one has, so a reader needs to look in one place.
 */
export const pythonSpectacular: Knowledge = {
  calls: {
    'drf_spectacular.utils.OpenApiResponse': ({ args, named }) =>
      outside(response, { data: new Map([...(args[0] ? [['response', args[0]] as const] : []), ...named]) }),
    'drf_spectacular.utils.inline_serializer': inline,
  },
}
