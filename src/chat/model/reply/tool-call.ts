import { isRecord, isText, type JsonObject, recordOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'

export interface ToolCall {
  /** The id of a tool, such as "spec.getOperation"; whether there is one, only the harness knows. */
  tool: string
  args: JsonObject
}

const toolId = /^[a-z][a-z\d]{0,30}(?:\.[\w-]{1,32}){1,4}$/i

/** A call as we show it, as functions are called, or as services write that: `{ function: { name, arguments: "{}" } }`. */
export function readToolCall(call: unknown): ToolCall[] {
  const { function: called = call } = recordOf(call)
  const { tool: name = recordOf(called).name, args = recordOf(called).arguments } = recordOf(called)
  if (!isText(name)) return []
  // Services want names without dots.
  const tool = name.includes('.') ? name.trim() : name.trim().replace('_', '.')
  const given = isText(args) ? tryJson(args) : args
  return toolId.test(tool) ? [{ tool, args: isRecord(given) ? given : {} }] : []
}
