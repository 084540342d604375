/*
 * Turns a parameter of a Java handler into what a request has to bring for it. The dialect says
 * where the argument comes from, one switch files it in the contract under path, query, header,
 * cookie or body, and the value handed back stands for the argument in the code. Objects filled
 * field by field are also remembered per contract, so `forgetUnread` has something to take out
 * only after `argumentFor` has run for that same contract. The helpers at the end fit schemas and
 * names to places that hold nothing but text.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import { templateNames } from '../../../openapi/path-template'
import type { Field, FunctionCode, Parameter, Type, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import { type Input, type Located, type Typed, unknown, type Value } from '../../program/values'
import { binary, markOf, textArgument } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { javaLimits } from '../../types/java'
import { isEmpty } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { resolved, resolverFor } from './argument-resolvers'
import { asyncResponse } from './async-answers'
import { bindingOf } from './bound-fields'
import { isConverted, isReadFromText } from './converters'
import type { Argument, Dialect } from './dialect'
import { fieldsRead } from './fields-read'
import { hasEmptyDefault } from './handler-guard'
import { noteNumbers, sentInstead } from './jackson'
import { servletResponse } from './servlet-answers'
import { toleratesErrors } from './told-errors'
import { groupsChecked } from './validation'

// What a request has to bring for the arguments of a handler.

export function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  method: Located<'function'>,
  dialect: Dialect,
  consumes: string | undefined,
): Value {
  const { contract, tracer } = reading
  const { module } = method.scope
  const typed: Typed | undefined = parameter.type && { type: parameter.type, module, bound: method.bound }
  const resolver = resolverFor(tracer, module.path, parameter)
  // What a resolver fills in is no input here: this leaves before the dialect is asked, and the
  // contract gets no member for the parameter.
  if (resolver) {
    if (!resolver.isOfUser) resolved(tracer, resolver)
    return typed ? tracer.instance(typed) : unknown
  }
  const schemas = schemasOf(tracer)
  const written = typed ? schemas.ofType(typed) : {}
  const said = dialect.argument(parameter, marks, reading, written)
  const { name = parameter.name, isOptional } = said
  // Spring takes parameters out of forms, too, and here it takes nothing else.
  const isOfPage = dialect.isOfPages === true && contract.method === 'POST'
  const isForm = said.from === 'query' && (isOfPage || consumes === 'application/x-www-form-urlencoded')
  const from = isForm ? 'form' : said.from
  const isInAddress = isOfText(from) || from === 'fields'
  // The test goes by `from`, not `said.from`: a query parameter that has become a form member
  // keeps the schema as written, while one in the address is a plain string if a converter reads
  // it.
  const schema =
    typed && isInAddress
      ? isConverted(tracer, module.path, typed)
        ? { type: 'string' }
        : schemas.inAddress(typed)
      : written
  const instance = typed ? tracer.instance(typed) : unknown
  const note = (input: Input): Value => {
    // Of several types only the first is kept, so `['string', 'null']` becomes `string`. Limits
    // from the parameter come last and win over what the schema says itself.
    const { type: kind, ...rest } = isOfText(from) ? asText(schema, schemas) : schema
    input.schema = {
      ...(kind !== undefined && { type: Array.isArray(kind) ? kind[0] : kind }),
      ...rest,
      ...javaLimits(parameter),
    }
    // There are three outcomes: `true` for what has to come, `false` for an optional one with a
    // default, and no change for an optional one with no default or an empty one.
    if (!isOptional) input.required = true
    else if (hasDefault(parameter) && !hasEmptyDefault(parameter)) input.required = false
    return instance
  }
  switch (from) {
    case 'path':
    case 'query':
    case 'header':
    case 'cookie':
      // A hidden header leaves the gap `header-unknown`; a hidden query or cookie leaves
      // `query-unknown`. In the path it is noted all the same, since the address can't be written
      // without it.
      if (said.isHidden && from !== 'path') {
        contract.gaps.add(from === 'header' ? 'header-unknown' : 'query-unknown')
        return instance
      }
      // `@RequestParam Map<String, String> all` has whatever comes: asked for is what the code takes of it.
      if (said.name === undefined && /Map$|^HttpHeaders$/.test(typeName(parameter.type)))
        return { is: 'input', input: contract[from] }
      return note(contract[from].get(name))
    case 'body': {
      // `@Body("name") String name` is one member of it.
      if (said.name) return note(contract.bodyAs(consumes ?? 'application/json').get(name))
      const isBytes = schema.format === 'byte' || schema.format === 'binary'
      // What the handler consumes goes first. Without that, bytes are `application/octet-stream`,
      // a `String` is `text/plain` and an object falls through to JSON.
      const usual = isBytes ? 'application/octet-stream' : schema.type === 'string' ? 'text/plain' : undefined
      const input = contract.bodyAs(consumes ?? usual ?? 'application/json')
      contract.bodyRequired = !isOptional
      // What may hold anything is known by what the code looks for.
      if (schema.type === 'string' && !schema.enum) {
        // The text of some JSON says nothing of what stands in it.
        if (isBytes || !consumes?.includes('json')) input.schema = isBytes ? binary : schema
        return { is: 'input', input }
      }
      if (
        /^(?:(?:\w*Hash|MultiValue|Multivalued)?Map|JsonNode|ObjectNode|(?:JSON|Json)Object)$/.test(
          typeName(parameter.type),
        )
      )
        return { is: 'input', input }
      if (typed) {
        input.typed = sentInstead(tracer, typed) ?? typed
        noteNumbers(tracer, contract, typed)
      }
      contract.groups = groupsChecked(tracer, marks, parameter)
      return instance
    }
    case 'file':
      if (schema.$ref) contract.groups = groupsChecked(tracer, marks, parameter)
      // A file can't travel url-encoded, so the type that an earlier form parameter may have put
      // in goes. Form parameters that come later find the multipart type through `formOf` and join
      // it.
      contract.bodyTypes.delete('application/x-www-form-urlencoded')
      return note(contract.bodyAs('multipart/form-data').get(name))
    case 'form':
      return note(contract.bodyAs(formOf(contract)).get(name))
    case 'fields': {
      const whole = schemas.resolved(schema)
      const properties = Object.entries(recordOf(whole.properties)).map(
        ([name, one]) => [name, sentFor(recordOf(one))] as const,
      )
      // An object with a file comes as a form.
      if (properties.some(([, one]) => one.format === 'binary')) contract.bodyAs('multipart/form-data')
      // Decides for the whole object: its fields go to the body if this is a form, also when the
      // file just found or an earlier parameter made it one, and to the query otherwise.
      const isSent = isOfPage || contract.bodyTypes.has('multipart/form-data') || isOfForm(consumes)
      const sent = isSent ? contract.bodyAs(formOf(contract)) : contract.query
      if (properties.length === 0) return note(sent.get(name))
      const binding = typed && bindingOf(tracer, typed)
      const own = new Map<string, string[]>()
      const needed = new Set<string>()
      const meaning = typed && tracer.meanings.of(typed)
      const type = meaning?.is === 'defined' ? meaning.code : undefined
      const asked = askedIn(whole, groupsChecked(tracer, marks, parameter))
      const isText = (name: string) => {
        const held = type?.fields.find((one) => one.name === name)?.type
        return (
          meaning?.is === 'defined' && held && isReadFromText(tracer, module.path, { ...meaning, type: held })
        )
      }
      for (const [one, written] of properties) {
        if (written.readOnly === true) continue
        // Two names run side by side from here: `one` is the schema's, which `asked` goes by, and
        // `field` is the class's, which the binding, the path and the request go by. For
        // `car_name` and `carName`, mixing them up would miss the match.
        const field = type ? fieldBehind(type, one) : one
        const property = isText(field) ? { type: 'string' } : written
        // Compared with `false` on purpose: without a binding the result is `undefined`, and the
        // field is let through.
        if (binding?.isBound(field) === false || said.closed?.includes(field)) continue
        // `/cars/{id}` fills the `id` of an object, too.
        if (templateNames(reading.route.path).includes(field)) {
          contract.path.get(field).schema = property
          continue
        }
        const inner = partsOf(property, schemas)
        for (const [name, part] of inner ?? []) sent.get(`${field}.${name}`).schema = part
        // The field is entered even when no part of it can be sent. `forgetUnread` then still
        // knows it as a field, and reading it doesn't count as reading something unknown.
        own.set(
          field,
          (inner ?? []).map(([name]) => `${field}.${name}`),
        )
        if (inner) continue
        own.set(field, [field])
        const input = sent.get(field)
        input.schema = property
        if (!asked.includes(one) && !binding?.isNeeded(field)) continue
        needed.add(field)
        // A handler that deals with errors itself can be reached without the field, so it isn't
        // required. It stays in `needed`, though, and is never dropped as unread.
        if (!toleratesErrors(contract, method.code, parameter)) input.required = true
      }
      // Added to the list rather than replacing it, as a handler may take several such objects.
      filled.set(contract, [...(filled.get(contract) ?? []), { parameter, sent, names: own, needed }])
      return instance
    }
    // Nothing is noted in the contract for what doesn't come from the request; the two response
    // types get values of their own.
    default: {
      const name = typeName(parameter.type)
      if (name === 'AsyncResponse') return asyncResponse
      return name === 'HttpServletResponse' ? servletResponse : instance
    }
  }
}

/** Objects that a request has filled field by field, with what each field is called there. */
const filled = new WeakMap<Contract, Filled[]>()
interface Filled {
  parameter: Parameter
  sent: Input
  names: ReadonlyMap<string, readonly string[]>
  /** What is checked before the handler looks at anything. */
  needed: ReadonlySet<string>
}

/** Takes out fields that nobody ever looks at. */
export function forgetUnread(contract: Contract, code: FunctionCode): void {
  // Shared by all objects, and nothing is deleted before the last one is through: if two have a
  // `page` and the code reads only one of them, `page` stays.
  const kept = new Set<string>()
  const dropped: [Input, string][] = []
  for (const { parameter, sent, names, needed } of filled.get(contract) ?? []) {
    const read = fieldsRead(contract, code, parameter)
    const fields = new Set([...names.keys()].map((one) => one.toLowerCase()))
    // What is no field may look at any.
    const isAll = !read || [...read].some((one) => !fields.has(one))
    // Reads are known by field, not by part: reading `shop` keeps both `shop.town` and
    // `shop.name`.
    for (const [field, all] of names)
      for (const name of all)
        if (isAll || read.has(field.toLowerCase()) || needed.has(field)) kept.add(name)
        else dropped.push([sent, name])
  }
  for (const [sent, name] of dropped) if (!kept.has(name)) sent.members.delete(name)
}

/**
 * Wider than a comparison with one type: `multipart/form-data` matches as well as the url-encoded
 * one.
 */
const isOfForm = (consumes: string | undefined) => /form/.test(consumes ?? '')

const formOf = ({ bodyTypes }: Reading['contract']): string =>
  bodyTypes.has('multipart/form-data') ? 'multipart/form-data' : 'application/x-www-form-urlencoded'

/** Addresses say `shop.town` of an object within another; what stands deeper is rarely meant. */
function partsOf(schema: JsonObject, schemas: Schemas): [string, JsonObject][] | undefined {
  const { items, properties } = schemas.resolved(schema)
  const isNested = (one: JsonObject) => {
    const whole = schemas.resolved(one)
    return (whole.properties ?? schemas.resolved(recordOf(whole.items)).properties) !== undefined
  }
  if (!isNested(schema)) return undefined
  // `undefined` above means a plain field, but an empty list means a nested one with nothing to
  // send, as for a list of objects. Of `shop` with a `town` and an `owner` that has fields itself,
  // only `town` is left.
  return Object.entries(items ? {} : recordOf(properties)).flatMap(([name, one]) => {
    const part = sentFor(recordOf(one))
    return isNested(part) ? [] : [[name, part]]
  })
}

/** Addresses name the fields themselves, whatever Jackson calls them: `car_name` is `?carName=`. */
function fieldBehind({ fields }: TypeCode, name: string): string {
  // An exact name wins before any loose match. Otherwise `car_name` and `carName` both become
  // `carname` and meet; a name that fits no field is returned as it came.
  if (fields.some((one) => one.name === name)) return name
  const plain = (one: string) => one.replace(/[-_]/g, '').toLowerCase()
  const isMeant = ({ name: own, marks }: Field) =>
    plain(own) === plain(name) || textArgument(markOf({ marks }, 'JsonProperty'), 'value') === name
  return fields.find(isMeant)?.name ?? name
}

/** `@RequestParam(defaultValue = "1")`, `@DefaultValue("1")`, `boolean whole` */
const hasDefault = ({ marks, type }: Parameter): boolean =>
  /^[a-z]+$/.test(typeName(type)) ||
  marks.some(({ name, args }) => name === 'DefaultValue' || args.some((one) => one.name === 'defaultValue'))

const isOfText = (from: Argument['from']) => /^(?:path|query|header|cookie)$/.test(from)

/** `@PathParam("name") ShopName name`: an object that is made of a text, there, is sent as that. */
function asText(schema: JsonObject, schemas: Schemas): JsonObject {
  const whole = schemas.resolved(schema)
  const { type, items, properties, allOf, oneOf } = whole
  // A list stays a list and only its items become text: a list of objects is sent as an array of
  // strings.
  if (type === 'array') return { type, items: asText(recordOf(items), schemas) }
  // The schema is returned as given, not as resolved, so a reference to a plain type stays a
  // reference.
  return isEmpty(whole) || properties || allOf || oneOf ? { type: 'string' } : schema
}

/**
 * A type without a name gives an empty text, which none of the patterns tried on it here match.
 */
const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
