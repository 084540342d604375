import type { JsonObject } from '../../base/record'
import type { AssistantTool, ToolContext, ToolResult } from './assistant-tool'

export const toolRunTimeoutMs = 120_000

/** Waits for a tool as long as a turn can; the tool itself is not stopped. */
export async function runToolWithTimeout(
  tool: AssistantTool,
  args: JsonObject,
  context: ToolContext,
): Promise<ToolResult> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<never>((_, reject) => {
    const message = `The "${tool.id}" operation did not finish within 120 seconds. It may still be running; retry once it completes.`
    timer = setTimeout(() => reject(new Error(message)), toolRunTimeoutMs)
  })
  try {
    return await Promise.race([Promise.resolve().then(() => tool.run(args, context)), limit])
  } finally {
    clearTimeout(timer)
  }
}
