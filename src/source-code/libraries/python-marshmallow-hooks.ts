import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { TypeCode } from '../code'
import { Contract } from '../program/contract'
import type { Derived, Tracing } from '../program/natives'
import {
  Input,
  instanceOf,
  type Located,
  type Module,
  object,
  oneOf,
  shaped,
  type Value,
} from '../program/values'
import { withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'

// `@post_dump def wrapped(self, data): return {'order': data}`: schemas may change data after they have written it, and
// before they read it.

/** The methods of a class, and of those above it, that stand below one of these decorators. */
function hooksOf(
  tracer: Tracing,
  { code, module }: { code: TypeCode; module: Module },
  mark: RegExp,
  known = new Set<string>(),
): Located<'function'>[] {
  const own = code.methods.filter(({ name }) => !known.has(name))
  for (const { name } of own) known.add(name)
  const found = own
    .filter(({ marks }) => marks.some(({ name }) => mark.test(name)))
    .map((method): Located<'function'> => ({ is: 'function', code: method, scope: module.scope }))
  const above = code.bases.flatMap((type) => {
    const base = tracer.meanings.of({ type, module })
    return base.is === 'defined' && base.code !== code ? hooksOf(tracer, base, mark, known) : []
  })
  return [...found, ...above]
}

const open = { 'x-discovery-incomplete': ['type'] }
/** It gets all of a list at once, too. */
const ofMany = ({ code }: Located<'function'>) =>
  /"pass_(?:many|collection)"/.test(JSON.stringify(code.marks))

export const withHooks: Derived = (type, own, tracer) => {
  const schemas = schemasOf(tracer)
  const self = instanceOf(type)
  const follow = (hook: Located<'function'>, data: Value): Value => {
    // What it looks at on the way is no part of the request that is being answered.
    const { contract } = tracer
    tracer.contract = Object.assign(new Contract(), { isAnswering: true })
    const given = tracer.call({ ...hook, self }, [data], type.module)
    tracer.contract = contract
    return given
  }
  const [writing, reading] = [/(?:^|\.)post_dump$/, /(?:^|\.)pre_load$/].map((mark) =>
    hooksOf(tracer, type, mark),
  )
  if (writing!.length + reading!.length === 0) return own
  const written = () => {
    if (writing!.some(ofMany)) return { ...own, ...open }
    const shown = Object.entries(recordOf(own.properties)).filter(([, one]) => !recordOf(one).writeOnly)
    const names = listOf(own.required)
    const data: Value = {
      ...object(shown.map(([name, one]) => [name, shaped(recordOf(one))])),
      optional: new Set(shown.flatMap(([name]) => (names.includes(name) ? [] : [name]))),
    }
    const schema = schemas.ofValue(writing!.reduce<Value>((value, hook) => follow(hook, value), data))
    return isEmpty(schema) || schema.type === 'null' ? { ...own, ...open } : schema
  }
  const taken = (): JsonObject => {
    const body = new Input()
    const data: Value = { is: 'input', input: body }
    const last = oneOf(reading!.reduce<Value>((value, hook) => follow(hook, value), data))
    if (last.is !== 'input') return { ...own, ...open }
    if (last.input === body) return own
    last.input.schema = own
    last.input.isDeclared = true
    return schemas.ofInput(body)
  }
  return withSent(writing!.length > 0 ? written() : own, reading!.length > 0 ? taken() : own)
}
