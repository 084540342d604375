/*
 * Fills in the contract of one operation: its guards, the variables of its path, its body, its
 * query and its reply. `readOperation` leads, and looks up each option first in what the operation
 * says and then in what its resource says. The program's API settings decide between plain JSON
 * and JSON-LD, which `linked` wraps around the schema of the entity. Where a class or context
 * can't be told, the schema is left out, while the body or reply itself is still noted.
 */
import type { JsonObject } from '../../../base/record'
import { listOf, recordOf } from '../../../base/record'
import { templateNames } from '../../../openapi/path-template'
import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { isFalse, type Located, oneOf, plainTextOf, type Value } from '../../program/values'
import { integer, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { classOf, fieldOf, Marks } from '../marks'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { signInsAt } from './symfony-access'
import { accessFor } from './symfony-anonymous'
import { noteFilters } from './symfony-api-filters'
import { apiSettings } from './symfony-api-settings'
import { contextIn } from './symfony-contexts'
import { guardFor, noteSettings } from './symfony-guards'
import type { Entity } from './symfony-parts'
import { accessBy } from './symfony-permissions'
import { shownOf } from './symfony-serializer'

// The contract of one operation of API Platform: `new Post(input: Order::class, security: "is_granted('ROLE_USER')")`.

export type Named = ReadonlyMap<string, Value>

/**
 * The mark by which `linkedBy` knows a `Link` again; it has to be checked before `data` is taken
 * for named arguments.
 */
export const link = 'api-platform.Link'

/** `uriVariables: ['orderId' => new Link(fromClass: Order::class)]` */
function linkedBy(tracer: Tracing, said: readonly Named[], name: string): Located<'type'> | undefined {
  // With a map, each variable has its own `Link`; a single `Link` in its place holds for whichever
  // name is asked.
  const all = oneOf(said.find((one) => one.has('uriVariables'))?.get('uriVariables'))
  const one = all.is === 'object' ? oneOf(all.members.get(name)) : all
  return one.is === 'outside' && one.path === link
    ? classOf(tracer, (one.data as Named).get('fromClass'))
    : undefined
}

/** What identifies a thing in its address. */
export function keyOf({ fields }: TypeCode): string {
  // A field marked as `identifier` goes before one with `Id`, and without either the key is called
  // `id`.
  const own = fields.find(({ marks }) =>
    marks.some(
      ({ name, args }) =>
        name === 'ApiProperty' &&
        args.some((one) => one.name === 'identifier' && JSON.stringify(one.value).includes('true')),
    ),
  )
  return (own ?? fields.find(({ marks }) => marks.some(({ name }) => name === 'Id')))?.name ?? 'id'
}

/**
 * Verbs that aren't here answer with 200, unless the operation names a status.
 */
const usualStatus: Record<string, string> = { Post: '201', Delete: '204' }

/** @param said what the operation says, and then what all of them have in common */
export function readOperation(reading: Reading, entity: Entity, verb: string, said: readonly Named[]): void {
  // The order of `said` decides: the first map that has an option wins, so the operation has to
  // stand before its resource.
  const { contract, tracer, path } = reading
  const settings = apiSettings(tracer)
  // What an operation says takes the place of what all of them have.
  const optionOf = (name: string) => said.find((one) => one.has(name))?.get(name)
  noteSettings(reading, undefined)
  // Each demand adds a guard of its own. One whose text can't be told still adds one, with access
  // `unknown`, so that the operation doesn't pass for open.
  for (const name of ['security', 'securityPostDenormalize']) {
    const demand = optionOf(name)
    if (!demand) continue
    const text = plainTextOf(demand)
    const access = text === undefined ? 'unknown' : accessBy(text, (one) => accessFor(tracer, one))
    contract.guards.push(guardFor(access, signInsAt(tracer, path)))
  }
  // Pushed after the demands, as they have to be met before there is an answer.
  contract.guards.push({ does: 'answers' })
  contract.isFollowed = true
  noteVariables(reading, entity, said)
  /** The class that comes or goes in place of the resource. */
  const otherIn = (name: string): Entity | undefined => classOf(tracer, optionOf(name))
  // Gives nothing if the context can't be read, or if another class is named but not found: the
  // schema of the entity would then be the wrong one.
  const schemaFor = (name: string, other: string, isSent: boolean): JsonObject | undefined => {
    const context = contextIn(optionOf(name))
    if (!context || (optionOf(other) && !otherIn(other))) return undefined
    // The context has the first word. The setting of the whole program only counts for answers, as
    // `isSent` turns it off for bodies.
    const skipsNull = context.skipsNull ?? (settings.skipsNull && !isSent)
    return shownOf(tracer, otherIn(other) ?? entity, { ...context, isSent, skipsNull, hasAddresses: true })
  }
  // A controller of the program's own reads and answers as it likes.
  const isOwn = optionOf('controller') !== undefined
  // Goes by the method of the contract rather than the verb, since an operation may name another
  // method. `input: false` means that nothing is read.
  if (/^(?:POST|PUT|PATCH)$/.test(contract.method) && !isFalse(optionOf('input'))) {
    const isPatch = contract.method === 'PATCH'
    const plain = settings.isPlain ? 'application/json' : 'application/ld+json'
    const body = contract.bodyAs(isPatch ? 'application/merge-patch+json' : plain)
    const schema = isOwn ? undefined : schemaFor('denormalizationContext', 'input', true)
    // A PATCH brings what it changes.
    if (schema) body.schema = isPatch ? schemasOf(tracer).partial(schema) : schema
  }
  if (verb === 'GetCollection') noteList(reading, entity, optionOf)
  // `new Post(output: false)` thus replies with 201 and no content.
  const status = statusOf(optionOf('status')) ?? usualStatus[verb] ?? '200'
  if (isFalse(optionOf('output')) || status === '204') contract.reply({ status })
  else {
    // An empty schema says that anything may come.
    const one = isOwn ? {} : (schemaFor('normalizationContext', 'output', false) ?? {})
    const isMany = verb === 'GetCollection'
    const mediaType = settings.isPlain ? 'application/json' : 'application/ld+json'
    const plain = isMany ? { type: 'array', items: one } : one
    contract.reply({ status, mediaType, schema: settings.isPlain ? plain : linked(tracer, one, isMany) })
  }
}

/** Its address names it by a field of its own. */
function noteVariables({ contract, tracer, path }: Reading, entity: Entity, said: readonly Named[]): void {
  const schemas = schemasOf(tracer)
  // In `/orders/{orderId}/items/{id}`, a `Link` from `Order` gives `orderId` the type of the key
  // of `Order`, while `id` is looked up in the entity itself.
  for (const name of templateNames(path)) {
    const other = linkedBy(tracer, said, name)
    const field = other ? fieldOf(tracer, other, keyOf(other.code)) : fieldOf(tracer, entity, name)
    const { type } = schemas.ofValue(field)
    // A nullable field has a list of types, `['integer', 'null']`, but a variable in a path is
    // never null.
    const kind = Array.isArray(type) ? type.find((one) => one !== 'null') : type
    if (/^(?:integer|string)$/.test(String(kind))) contract.path.get(name).schema = { type: kind }
  }
}

function noteList(
  { contract, tracer, route }: Reading,
  entity: Entity,
  optionOf: (name: string) => Value | undefined,
): void {
  const { isPaged, sizedBy } = apiSettings(tracer)
  const paged = optionOf('paginationEnabled')
  // What the operation says goes before the setting, and only a plain `false` switches pages off.
  if (paged ? !isFalse(paged) : isPaged) {
    contract.query.get('page').schema = integer
    if (sizedBy) contract.query.get(sizedBy).schema = integer
  }
  noteFilters(tracer, contract, new Marks(tracer, route.module, entity.code), entity)
  // Filters that the settings describe, and parameters with code of their own
  if (optionOf('filters') ?? optionOf('parameters')) contract.gaps.add('query-unknown')
}

/** JSON-LD tells of each thing what it is and where it is found. */
function linked(tracer: Tracing, one: JsonObject, isMany: boolean): JsonObject {
  const { prefix } = apiSettings(tracer)
  const { properties, required } = schemasOf(tracer).resolved(one)
  // Nothing is known of its form, so there is nothing to add the names to.
  if (!properties && one.type !== 'object') return {}
  const names = ['@id', '@type']
  // The entity's own properties come last and so win over an added one of the same name.
  const withNames = (own: JsonObject, asked: readonly unknown[], more = names): JsonObject => ({
    type: 'object',
    properties: { ...Object.fromEntries(more.map((name) => [name, string])), ...own },
    required: [...more, ...asked],
  })
  const thing = (more?: string[]) => withNames(recordOf(properties), listOf(required), more)
  const whole = ['@context', ...names]
  if (!isMany) return thing(whole)
  const [member, total] = [`${prefix}member`, `${prefix}totalItems`]
  return withNames({ [member]: { type: 'array', items: thing() }, [total]: integer }, [member, total], whole)
}
