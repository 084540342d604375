import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'

/** Most services take no dots in the names of functions, and ours have them. */
export function withPlainNames(body: JsonObject): {
  body: JsonObject
  /** From the names that the service sees to ours. */
  names: ReadonlyMap<string, string>
} {
  const names = new Map<string, string>()
  const plain = new Map<string, string>()
  const plainName = (name: string): string => {
    const known = plain.get(name)
    if (known) return known
    const free = uniqueName(name.replace(/[^\w-]/g, '_').slice(0, 60), (taken) => names.has(taken))
    names.set(free, name)
    plain.set(name, free)
    return free
  }
  const rename = (change: (name: string) => string) => (entry: unknown) => renamed(entry, change)
  const tools = Array.isArray(body.tools) && { tools: body.tools.map(rename(plainName)) }
  const messages = listOf(body.messages).map((message) =>
    isRecord(message) && Array.isArray(message.tool_calls)
      ? { ...message, tool_calls: message.tool_calls.map(rename(plainName)) }
      : message,
  )
  return { body: { ...body, ...tools, messages }, names }
}

/** A tool or a call of one, by another name. */
export function renamed(entry: unknown, change: (name: string) => string): unknown {
  const { function: called } = recordOf(entry)
  if (!isRecord(called) || typeof called.name !== 'string') return entry
  return { ...recordOf(entry), function: { ...called, name: change(called.name) } }
}
