import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Parameter } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  type Input,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  oneOf,
  outside,
  plainTextOf,
  type Scope,
  shownBy,
  type Typed,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { binary, isAnything } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { hasDefault, pythonLimits } from '../../types/python'
import { type Schemas, schemasOf } from '../../types/schemas'
import { showAddress } from '../addresses-seen'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'

import { askedBy, calledOf, dependedOn, parametersOf, scopeOf, sourceOf } from './fastapi-dependencies'
import { aliasOf, isNoneAtFirst, noteGuards } from './fastapi-guards'
import { askForPage } from './fastapi-pagination'
import { noteAnswers } from './fastapi-responses'

// What the arguments of a handler of FastAPI ask of a request: parts of it, its body, and what it depends on.

export type Named = ReadonlyMap<string, Value>

export const tagsIn = (named: Named) => itemsOf(named.get('tags')).flatMap((one) => plainTextOf(one) ?? [])

export function read(reading: Reading, named: Named): void {
  const { contract, route, tracer, guards } = reading
  const handler = oneOf(route.handlers[0])
  noteGuards(reading, itemsOf(named.get('dependencies')), handler)
  contract.summary = plainTextOf(named.get('summary'))
  contract.description = plainTextOf(named.get('description'))
  contract.operationId = plainTextOf(named.get('operation_id'))
  contract.tags = tagsIn(named)
  contract.deprecated = isTrue(named.get('deprecated'))
  showAddress(reading, reading.path)
  // All that take a part of the body share it.
  const bodies: Body[] = []
  for (const guard of [...guards, ...itemsOf(named.get('dependencies'))]) depend(reading, guard, bodies)
  if (handler.is !== 'function') return
  contract.isFollowed = true
  if (handler.self?.is === 'instance') dependOfClass(reading, handler.self.typed, bodies)
  tracer.thrown = []
  const value = answerOf(reading, handler, bodies)
  contract.seen = undefined
  if (bodies.length > 0) noteBody(contract, bodies)
  noteAnswers(reading, named, handler, value)
  replyToErrors(reading)
}

/** Calls a function with all that it asks for; who wraps it gets that by its names. */
function answerOf(reading: Reading, to: Located<'function'>, bodies: Body[]): Value {
  const { tracer, route } = reading
  const { code, scope } = shownBy(to)
  const args = askedBy(code).map((one) => argumentFor(reading, one, scope, bodies))
  if (!to.wraps) return tracer.call(to, args, scope.module)
  const named = new Map(code.parameters.map(({ name }, index) => [name, args[index]!]))
  const { module, line } = route
  return tracer.invoke(to, { tracer, module, line, self: undefined, args: [], named, types: [] })
}

interface Body {
  name: string
  input: Input
  isForm: boolean
  isEmbedded: boolean
  /** A model whose fields are those of the form: `user: Annotated[UserLogin, Form()]` */
  isWhole: boolean
  mediaType?: string
}

const fromFramework =
  /^(?:fastapi\.(?:Request|Response|BackgroundTasks|WebSocket|(?:websockets|requests|responses)\.\w+|security\.[\w.]*SecurityScopes)|starlette\.[\w.]+|sqlalchemy\.[\w.]+|sqlmodel\.Session)$/

function argumentFor(reading: Reading, parameter: Parameter, scope: Scope, bodies: Body[]): Value {
  const { module } = scope
  const { contract, tracer } = reading
  const typed = parameter.type && typedIn(scope, parameter.type)
  const meaning = typed && tracer.meanings.of(typed)
  const source = sourceOf(parameter.value, module, meaning, tracer, scope)
  const isInPath = reading.path.includes(`{${parameter.name}}`)
  if (source?.name === 'Depends' || source?.name === 'Security')
    return depend(reading, tracer.evaluate(source.value, scopeOf(source, scope)), bodies, typed, parameter)
  if (meaning?.is === 'foreign' && fromFramework.test(meaning.name)) return outside(meaning.name)
  const schema = typed ? schemasOf(reading.tracer).ofType(typed) : {}
  // `file: bytes = Body(media_type='application/zip')` is the body itself.
  const isFile = source?.name !== 'Body' && JSON.stringify(schema).includes('"format":"binary"')
  const limits: JsonObject = source ? pythonLimits(source.args, schema.type === 'array') : {}
  // `limit: Annotated[float, Query()] = float('inf')`
  const isGiven = parameter.value !== undefined && parameter.value !== source?.value
  const isOptional = isGiven || hasDefault(source?.value)
  const alias = source && plainTextOf(aliasOf(reading, source))
  const name = alias ?? parameter.name
  // Of a type that can't be told, only a request without a body is sure to have it in its address.
  const isOpen = !source && typed !== undefined && isEmpty(schema) && !isAnything(schema)
  // `orders: FromPackage[Orders]`: something else hands it over.
  if (
    isOpen &&
    meaning?.is === 'foreign' &&
    /^(?!typing|collections)\w+\./.test(meaning.name) &&
    meaning.of[0]
  )
    return tracer.instance(meaning.of[0])
  if (isOpen && /^(?:GET|HEAD|DELETE)$/.test(contract.method) && !isInPath) contract.gaps.add('query-unknown')
  if (isOpen && !isInPath && /^(?:POST|PUT|PATCH)$/.test(contract.method)) {
    contract.gaps.add('body-schema-unknown')
    return { is: 'input', input: contract.bodyAs('application/json') }
  }
  const isModel = holdsModel(schema, schemasOf(reading.tracer)) || (!source && !isPlain(schema))
  if (isInPath || source?.name === 'Path')
    return note(contract.path.get(name), { ...schema, ...limits }, true)
  if (
    isFile ||
    source?.name === 'File' ||
    source?.name === 'Form' ||
    source?.name === 'Body' ||
    (isModel && !source)
  ) {
    const input = contract.body.get(name)
    note(input, { ...schema, ...limits }, !isOptional)
    const isEmbedded = source?.args.some((one) => one.name === 'embed') ?? false
    const isForm = isFile || /^(?:File|Form)$/.test(source?.name ?? '')
    const isWhole = source?.name === 'Form' && holdsModel(schema, schemasOf(tracer))
    const type = source?.args.find((one) => one.name === 'media_type')?.value
    const mediaType = type?.is === 'text' ? type.value : undefined
    bodies.push({ name, input, isForm, isEmbedded, isWhole, ...(mediaType && { mediaType }) })
    return typed ? tracer.instance(typed) : { is: 'input', input }
  }
  const place =
    source?.name === 'Header' ? contract.header : source?.name === 'Cookie' ? contract.cookie : contract.query
  // `filter: Annotated[Filter, Query()]`
  if (isModel && source && typed) {
    takeFields(reading, schema, place)
    return tracer.instance(typed)
  }
  // `Query(None, include_in_schema=False)`: what only old callers send, its makers tell nobody.
  const isHidden = source?.args.some(
    ({ name, value }) => name === 'include_in_schema' && value.is === 'constant' && value.value === false,
  )
  if (isHidden && isOptional) return typed ? tracer.instance(typed) : unknown
  const isAsWritten = source?.args.some((one) => one.name === 'convert_underscores')
  const called = place === contract.header && !alias && !isAsWritten ? name.replaceAll('_', '-') : name
  const noted = place.get(called)
  noted.isTested ||= isNoneAtFirst(parameter.value)
  return note(noted, { ...sentFor(withoutNull(schema)), ...limits }, !isOptional)
}

/** A model, several of them, or one of several. */
function holdsModel(schema: unknown, schemas: Schemas): boolean {
  const { $ref, items, anyOf, additionalProperties } = recordOf(schema)
  if (typeof $ref === 'string') return !schemas.resolved(recordOf(schema)).enum
  return [items, additionalProperties, ...listOf(anyOf)].some((one) => one && holdsModel(one, schemas))
}

/** A dictionary or a list is sent as the body, unless it says otherwise. */
const isPlain = ({ type, anyOf }: JsonObject): boolean =>
  ![type].flat().some((one) => one === 'object' || one === 'array') &&
  listOf(anyOf).every((one) => isPlain(recordOf(one)))

const withoutNull = (schema: JsonObject): JsonObject =>
  Array.isArray(schema.type) ? { ...schema, type: schema.type.find((one) => one !== 'null') } : schema

function note(input: Input, schema: JsonObject, required: boolean): Value {
  input.isDeclared = Object.keys(schema).length > 0 || isAnything(schema)
  input.schema = input.isDeclared ? schema : { type: 'string' }
  input.required = required
  return { is: 'input', input }
}

/** One model is the body itself; several of them, and fields of a form, are its members. */
function noteBody(contract: Contract, all: readonly Body[]): void {
  // Several may depend on the same.
  const bodies = [...new Map(all.map((one) => [one.name, one])).values()]
  const [only] = bodies
  if (!only) return
  const isForm = bodies.some((one) => one.isForm)
  const hasFile = bodies.some(({ input }) =>
    JSON.stringify(input.schema).includes(JSON.stringify(binary.format)),
  )
  // What a dependency takes from the request itself is that, whatever else it could read.
  contract.bodyTypes.clear()
  contract.bodyAs(
    isForm
      ? hasFile
        ? 'multipart/form-data'
        : 'application/x-www-form-urlencoded'
      : (only.mediaType ?? 'application/json'),
  )
  contract.bodyRequired = bodies.some(({ input }) => input.required)
  contract.body.isDeclared = true
  if (bodies.length === 1 && (!isForm || only.isWhole) && !only.isEmbedded) {
    contract.body.members.clear()
    contract.body.schema = only.input.schema
  }
}

/** `Depends(Page)`, where `Page` is a model: the query has all of its fields, by the names that they are sent with. */
function takeModel(reading: Reading, type: Pick<Located<'type'>, 'code' | 'module'>): boolean {
  const isPlain = type.code.fields.every(({ value }) => !sourceOf(value, type.module))
  return (
    isPlain &&
    isModel(reading.tracer, type) &&
    takeFields(reading, schemasOf(reading.tracer).ofValue(instanceOf(type)), reading.contract.query)
  )
}

/** Each field of a model comes by itself; that of a header has hyphens. */
function takeFields({ tracer, contract }: Reading, model: JsonObject, place: Input): boolean {
  const schema = sentFor(schemasOf(tracer).resolved(model))
  const properties = Object.entries(recordOf(schema.properties))
  for (const [name, one] of properties)
    note(
      place.get(place === contract.header ? name.replaceAll('_', '-') : name),
      sentFor(withoutNull(recordOf(one))),
      askedIn(schema).includes(name),
    )
  return properties.length > 0
}

/** Whether a class builds on one of pydantic's. */
function isModel(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): boolean {
  return code.bases.some((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'foreign'
      ? of.name.endsWith('BaseModel')
      : of.is === 'defined' && depth < 5 && isModel(tracer, of, depth + 1)
  })
}

/** What a handler depends on takes parts of the request, too. */
function depend(reading: Reading, value: Value, bodies: Body[], typed?: Typed, of?: Parameter): Value {
  const on = dependedOn(reading, value, typed, of)
  if (on.is === 'outside') {
    askForPage(reading.contract, on.path)
    return /\bOAuth2PasswordRequestForm(?:Strict)?$/.test(on.path) ? signInForm(reading.contract) : unknown
  }
  if (on.is === 'type') {
    const maker = on.code.methods.find(({ name }) => name === '__init__')
    if (!maker && takeModel(reading, on)) return instanceOf(on)
    // `def __init__(self, name: str = Form())`: a class of the program's own may ask for parts of a form.
    for (const parameter of parametersOf(reading, on))
      argumentFor(reading, parameter, on.module.scope, bodies)
    return instanceOf(on)
  }
  if (on.is === 'function') {
    // `made.__signature__ = signature(Page)`: it takes what that takes.
    const shown = oneOf(reading.tracer.member(on, '__signature__', on.scope.module))
    const [like] = (shown.is === 'outside' && shown.args) || []
    if (like?.is === 'type' && on.code.parameters.some(({ rest }) => rest))
      return depend(reading, like, bodies)
    return follow(reading, on, bodies)
  }
  const own = calledOf(reading, on)
  return own ? follow(reading, own, bodies) : unknown
}

/** What a class of handlers is made with, and what stands in it and in those above it, holds for each of them. */
function dependOfClass(reading: Reading, typed: Typed, bodies: Body[], depth = 0): void {
  const { meanings } = reading.tracer
  const meaning = meanings.of(typed)
  if (meaning.is !== 'defined' || depth > 10) return
  const { code, module } = meaning
  const made = code.methods.find(({ name }) => name === '__init__')?.parameters ?? []
  const fields = code.fields.filter(({ value }) => sourceOf(value, module))
  for (const one of [...made, ...fields.map((field) => ({ ...field, marks: [] }))])
    argumentFor(reading, one, module.scope, bodies)
  for (const base of meanings.bases(meaning)) dependOfClass(reading, base, bodies, depth + 1)
}

/** What OAuth 2 asks of a form that signs a person in. */
function signInForm(contract: Contract): Value {
  contract.bodyAs('application/x-www-form-urlencoded')
  contract.bodyRequired = true
  for (const name of ['username', 'password', 'grant_type', 'scope', 'client_id', 'client_secret'])
    note(contract.body.get(name), { type: 'string' }, /^[up]/.test(name))
  return unknown
}

function follow(reading: Reading, on: Located<'function'>, bodies: Body[]): Value {
  const value = answerOf(reading, on, bodies)
  replyToErrors(reading)
  return value
}
