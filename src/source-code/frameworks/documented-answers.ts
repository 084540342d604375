import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { Contract, Reply } from '../program/contract'
import { holdsUnknown } from '../types/left-open'
import type { Schemas } from '../types/schemas'

/** What people read above a handler of one of its answers. */
export interface DocumentedAnswer {
  status: string
  description?: string | undefined
  mediaType?: string | undefined
  schema?: JsonObject | undefined
}

/** These answers have no body, whatever is said of them. */
const hasNoBody = (status: string) => /^(?:204|304)$/.test(status)
const isGood = ({ status }: DocumentedAnswer) => /^[23]/.test(status)

/** Documentation tells what the code leaves open: other answers, and what they hold. Where both speak, the code is right. */
export function noteDocumented(
  { replies }: Contract,
  schemas: Schemas,
  documented: readonly DocumentedAnswer[],
): void {
  const [good, ...others] = documented.filter(isGood)
  const own = replies.filter(isGood)
  // `204` beside a handler that gives something back: there may be nothing to give.
  const isElse = ({ status }: DocumentedAnswer) => hasNoBody(status) && own.some(({ mediaType }) => mediaType)
  // A status that the code says nowhere is the one that people are told.
  if (good && others.length === 0 && !isElse(good) && own.every(({ isUsual }) => isUsual))
    for (const reply of own) reply.status = good.status
  for (const answer of documented) {
    const { status, description, mediaType = 'application/json', schema } = answer
    const said = replies.filter((one) => one.status === status)
    const isOther = isGood(answer) && own.length > 0 && !isElse(answer)
    if (said.length === 0 && !isOther)
      replies.push({ status, ...(description && { description }), ...(schema && { mediaType, schema }) })
    for (const reply of said) {
      if (description) reply.description ??= description
      fill(reply, schemas, schema)
    }
  }
}

/** Whether a schema has all that is known of an answer: `User` says nothing of `{ code, data }`, and a text doesn't, either. */
export function mayBe(known: JsonObject, schema: JsonObject, schemas: Schemas): boolean {
  const said = schemas.resolved(schema)
  return [known, ...listOf(known.anyOf).map(recordOf)].every((one) => {
    const { type, items, properties } = schemas.resolved(one)
    // One car is no list of cars.
    if (type === 'array' && said.type === 'array')
      return mayBe(recordOf(items), recordOf(said.items), schemas)
    if ([type, said.type].includes('array') && type && said.type) return false
    return Object.keys(recordOf(properties)).every((name) => Object.hasOwn(recordOf(said.properties), name))
  })
}

/** What an answer holds, if the code leaves that open. */
export function fill(reply: Reply, schemas: Schemas, schema: JsonObject | undefined): void {
  if (hasNoBody(reply.status)) return
  const known = reply.schema ?? (reply.typed ? schemas.ofType(reply.typed) : schemas.ofValue(reply.value))
  // `String.class` of an answer in JSON only says what the method returns: its text holds more.
  const isHasty =
    reply.mediaType?.includes('json') && schema?.type === 'string' && !schema.format && !schema.enum
  if (
    schema &&
    !isHasty &&
    holdsUnknown(known, schemas) &&
    !holdsUnknown(schema, schemas) &&
    mayBe(known, schema, schemas)
  )
    Object.assign(reply, { mediaType: reply.mediaType ?? 'application/json', schema })
}
