import type { JsonObject } from '../../../base/record'
import type { FunctionCode, Mark, TypeCode } from '../../code'
import { schemaIn } from '../../libraries/written-schemas'
import type { Knowledge } from '../../program/natives'
import { isFalse, membersOf, oneOf, outside, plainTextOf, text, type Value } from '../../program/values'
import { schemasOf } from '../../types/schemas'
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
  const isMany = of?.is === 'list' || oneOf(said.get('isArray')).is === 'constant'
  return isMany ? { type: 'array', items: schema } : schema
}

const isGood = ({ status }: { status: string }) => /^[23]/.test(status)

/** An answer that is only described says nothing of what it holds: there, the handler does. */
export const saysAll = (one: DocumentedAnswer): boolean => isGood(one) && one.schema !== undefined

/** What is given back has this status, whatever is said of it: `@Post() @ApiOkResponse({ type: User })` */
export function withStatus(documented: readonly DocumentedAnswer[], status: string): DocumentedAnswer[] {
  const given = documented.filter((one) => one.status.startsWith('2'))
  const meant = given.find((one) => one.status === status) ?? given.find(saysAll) ?? given[0]
  return documented.flatMap((one) => (one === meant ? { ...one, status } : given.includes(one) ? [] : one))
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
