import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { FunctionCode, Mark, TypeCode } from '../../code'
import { schemaIn } from '../../libraries/written-schemas'
import type { Reply } from '../../program/contract'
import type { Knowledge } from '../../program/natives'
import { isFalse, isTrue, membersOf, outside, plainTextOf, text, type Value } from '../../program/values'
import { withoutNull } from '../../types/combined'
import { holdsUnknown } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { statusOf } from '../status'

// What decorators of `@nestjs/swagger` say of a handler, directly or joined in a decorator of the program.

const marksOf = (marks: Marks, code: FunctionCode, type: TypeCode): Mark[] => [
  ...marks.whole(code),
  ...marks.whole(type),
]

/** `@ApiResponse({ status: 404 })`, `@ApiCreatedResponse({ type: User })` */
export function documentedAnswers(
  reading: Reading,
  marks: Marks,
  code: FunctionCode,
  type: TypeCode,
): DocumentedAnswer[] {
  const found = new Map<string, DocumentedAnswer>()
  for (const mark of marksOf(marks, code, type)) {
    const name = /^Api(\w*)Response$/.exec(mark.name)?.[1]
    if (name === undefined) continue
    const said = membersOf(marks.value(mark))
    const status = name ? statusOf(outside(name === 'Ok' ? 'OK' : name)) : statusOf(said.get('status'))
    if (!status || found.has(status)) continue
    const [description, schema] = [plainTextOf(said.get('description')), schemaSaid(reading, said)]
    found.set(status, { status, description, schema })
  }
  return [...found.values()]
}

/** `{ type: [User] }`, `{ type: User, isArray: true }`, `{ schema: { $ref: getSchemaPath(User) } }` */
function schemaSaid({ tracer }: Reading, said: ReadonlyMap<string, Value>): JsonObject | undefined {
  const of = said.get('type')
  const one = of?.is === 'list' ? of.items[0] : of
  if (!one) return schemaIn(said.get('schema'))
  const schema = schemasOf(tracer).ofValue(one)
  const isMany = of?.is === 'list' || isTrue(said.get('isArray'))
  return isMany ? { type: 'array', items: schema } : schema
}

const isGood = ({ status }: { status: string }) => /^[23]/.test(status)

/** An answer that is only described says nothing of what it holds: there, the handler does. */
const saysAll = (one: DocumentedAnswer): boolean => isGood(one) && one.schema !== undefined

/** What is given back has this status, whatever is said of it: `@Post() @ApiOkResponse({ type: User })` */
export function withStatus(documented: readonly DocumentedAnswer[], status: string): DocumentedAnswer[] {
  const given = documented.filter((one) => one.status.startsWith('2'))
  const meant = given.find((one) => one.status === status) ?? given.find(saysAll) ?? given[0]
  return documented.flatMap((one) => (one === meant ? { ...one, status } : given.includes(one) ? [] : one))
}

/** Those that hold, once the handler has been followed: what is documented is believed, unless the code surely answers something else. */
export function believed(
  { contract, tracer }: Reading,
  documented: readonly DocumentedAnswer[],
): DocumentedAnswer[] {
  const schemas = schemasOf(tracer)
  return documented.map((one) => {
    const { status, schema } = one
    const own = contract.replies.filter((reply) => reply.status === status)
    if (!schema || !isGood(one) || own.length === 0) return one
    if (own.every((reply) => isElse(reply, schema, schemas))) return { ...one, schema: undefined }
    for (const reply of own)
      Object.assign(reply, {
        mediaType: reply.mediaType ?? 'application/json',
        schema,
        value: undefined,
        typed: undefined,
      })
    return one
  })
}

/** Nothing at all, a list in place of one, or an object without what is promised */
function isElse({ schema, typed, value, mediaType }: Reply, said: JsonObject, schemas: Schemas): boolean {
  if (!(schema ?? typed ?? value ?? mediaType)) return true
  const known = schema ?? (typed ? schemas.ofType(typed) : schemas.ofValue(value))
  return lacks(known, said, schemas)
}

function lacks(known: JsonObject, said: JsonObject, schemas: Schemas): boolean {
  const [own, wanted] = [known, said].map((one) => schemas.resolved(withoutNull(schemas.resolved(one))))
  if (!own || !wanted) return false
  const all = listOf(own.anyOf).map(recordOf)
  if (all.length > 0) return all.every((one) => lacks(one, wanted, schemas))
  if (!own.type || !wanted.type) return false
  if ((own.type === 'array') !== (wanted.type === 'array')) return own.type !== 'string'
  if (own.type === 'array') return lacks(recordOf(own.items), recordOf(wanted.items), schemas)
  if (wanted.type !== 'object' || own.type === 'string' || holdsUnknown(own, schemas)) return false
  if (own.type !== 'object') return true
  const names = recordOf(own.properties)
  return (
    !own.additionalProperties && listOf(wanted.required).some((one) => !Object.hasOwn(names, String(one)))
  )
}

/** What the handler leaves open, once it has been followed. */
export function noteOthers({ contract, tracer }: Reading, documented: readonly DocumentedAnswer[]): void {
  const isTold = contract.replies.some(isGood)
  noteDocumented(
    contract,
    schemasOf(tracer),
    documented.map((one) => (isGood(one) && !isTold ? { ...one, schema: one.schema ?? {} } : one)),
  )
}

/** `@ApiHeader({ name: 'organization-id', required: true })` */
export function noteHeaders({ contract }: Reading, marks: Marks, code: FunctionCode, type: TypeCode): void {
  for (const mark of marksOf(marks, code, type)) {
    if (mark.name !== 'ApiHeader') continue
    const said = membersOf(marks.value(mark))
    const name = plainTextOf(said.get('name'))
    if (!name) continue
    const header = contract.header.get(name)
    header.required = said.has('required') && !isFalse(said.get('required'))
    header.schema = schemaIn(said.get('schema')) ?? header.schema
  }
}

export const documentingCalls: Knowledge['calls'] = {
  '@nestjs/swagger.getSchemaPath': ({ tracer, args: [of] }) => {
    const { $ref } = schemasOf(tracer).ofValue(of)
    return typeof $ref === 'string' ? text($ref) : undefined
  },
}
