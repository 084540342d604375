import { fieldsIn } from './meanings'
import type { Tracing } from './natives'
import { isPartlyKnown } from './partly-known'
import { isVague } from './vague'
import { isKnown, type Typed, type Value } from './values'

/** A result, of which documentation says the type: where the code leaves something open, that counts. */
export function withTold(tracer: Tracing, result: Value, returned: readonly Value[], typed: Typed): Value {
  if (isVague(typed.type)) return result
  const told = tracer.instance(typed)
  if (!isKnown(told)) return result
  if (!isKnown(result) || isPartlyKnown(tracer, returned)) return told
  if (result.is === 'list' && told.is === 'list' && !result.items.some(isKnown)) return told
  if (result.is !== 'object' || result.type || told.is !== 'instance') return result
  const meaning = tracer.meanings.of(told.typed)
  const fields = fieldsIn(meaning) ?? []
  const around = meaning.is === 'defined' ? meaning : told.typed
  const open = fields.flatMap(({ name, type }): [string, Value][] => {
    const isOpen = type && result.members.has(name) && !isKnown(result.members.get(name))
    return isOpen ? [[name, tracer.instance({ ...around, type })]] : []
  })
  return open.length > 0 ? { ...result, members: new Map([...result.members, ...open]) } : result
}
