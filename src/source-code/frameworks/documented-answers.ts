import type { JsonObject } from '../../base/record'
import type { Contract, Reply } from '../program/contract'
import { holdsUnknown } from '../types/left-open'
import type { Schemas } from '../types/schemas'

/** What people read above a handler of one of its answers. */
export interface DocumentedAnswer {
  status: string
  description?: string | undefined
  schema?: JsonObject | undefined
}

const isGood = ({ status }: DocumentedAnswer) => /^[23]/.test(status)

/** Documentation tells what the code leaves open: other answers, and what they hold. Where both speak, the code is right. */
export function noteDocumented(
  { replies }: Contract,
  schemas: Schemas,
  documented: readonly DocumentedAnswer[],
): void {
  const [good, ...others] = documented.filter(isGood)
  const own = replies.filter(isGood)
  // A status that the code says nowhere is the one that people are told.
  if (good && others.length === 0 && own.every(({ isUsual }) => isUsual))
    for (const reply of own) reply.status = good.status
  for (const { status, description, schema } of documented) {
    const said = replies.filter((one) => one.status === status)
    const mediaType = 'application/json'
    const isOther = /^[23]/.test(status) && own.length > 0
    if (said.length === 0 && !isOther)
      replies.push({ status, ...(description && { description }), ...(schema && { mediaType, schema }) })
    for (const reply of said) {
      if (description) reply.description ??= description
      fill(reply, schemas, schema)
    }
  }
}

/** What an answer holds, if the code leaves that open. */
export function fill(reply: Reply, schemas: Schemas, schema: JsonObject | undefined): void {
  // These have no body, whatever is said of them.
  if (/^(?:204|304)$/.test(reply.status)) return
  const known = reply.schema ?? (reply.typed ? schemas.ofType(reply.typed) : schemas.ofValue(reply.value))
  if (schema && holdsUnknown(known, schemas) && !holdsUnknown(schema, schemas))
    Object.assign(reply, { mediaType: reply.mediaType ?? 'application/json', schema })
}
