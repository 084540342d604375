import { membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
import { sameValue } from '../../openapi/text/same-value'

/** What a schema is called now: who works on the file as well may have renamed it. Twins keep their secret. */
export function nameNow(schemas: unknown, name: string, schema: unknown): string {
  if (!isRecord(schemas) || Object.hasOwn(schemas, name)) return name
  const same = [...membersOf(schemas)].filter(([, other]) => sameValue(other, schema, false))
  return same.length === 1 ? same[0]![0] : name
}
