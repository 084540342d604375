import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { uniqueName } from '../../base/unique-name'

/**
 * What services that speak chat completions may refuse. The limit has a second name, which some know alone; others know
 * neither, or none that is as high as ours.
 */
export type Habit = 'no JSON mode' | 'other name of the limit' | 'no limit'

/** A request as a service with these habits takes it; `names` leads back from its tool names to ours. */
export function fittedRequest(
  body: JsonObject,
  habits: ReadonlySet<Habit>,
): { body: JsonObject; names: ReadonlyMap<string, string> } {
  const { max_tokens: limit, response_format: format, ...rest } = body
  const fitted: JsonObject = { ...rest }
  if (limit !== undefined && !habits.has('no limit')) {
    fitted[habits.has('other name of the limit') ? 'max_completion_tokens' : 'max_tokens'] = limit
  }
  if (format !== undefined && !habits.has('no JSON mode')) fitted.response_format = format
  return withPlainNames(fitted)
}

/** What to change when a request was refused; undefined when the service said nothing that we can do something about. */
export function habitBehind(
  status: number,
  words: string,
  habits: ReadonlySet<Habit>,
  body: JsonObject,
): Habit | undefined {
  if (status !== 400 && status !== 422) return undefined
  const isNew = (habit: Habit) => !habits.has(habit)
  if (body.max_tokens !== undefined && isNew('no limit')) {
    const knowsOther = /max_completion_tokens/i.test(words)
    if (knowsOther && isNew('other name of the limit')) return 'other name of the limit'
    if (knowsOther || /max_tokens/i.test(words)) return 'no limit'
  }
  const isAboutJson = /response_format|json[ _-]?(?:mode|object|schema)/i.test(words)
  return body.response_format !== undefined && isAboutJson && isNew('no JSON mode')
    ? 'no JSON mode'
    : undefined
}

/** Most services take no dots in the names of functions, and ours have them. */
function withPlainNames(body: JsonObject) {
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
function renamed(entry: unknown, change: (name: string) => string): unknown {
  const { function: called } = recordOf(entry)
  if (!isRecord(called) || typeof called.name !== 'string') return entry
  return { ...recordOf(entry), function: { ...called, name: change(called.name) } }
}

/** An answer with our own names of tools, and without the thoughts that some models write before their reply. */
export function fittedAnswer(text: string, names: ReadonlyMap<string, string>): string {
  const answer = tryJson(text)
  if (!isRecord(answer) || !Array.isArray(answer.choices)) return text
  const choices = answer.choices.map((choice) => {
    const { message } = recordOf(choice)
    if (!isRecord(message)) return choice
    const { content, tool_calls: calls } = message
    return {
      ...recordOf(choice),
      message: {
        ...message,
        ...(typeof content === 'string' && { content: content.replace(/^\s*<think>.*?<\/think>\s*/s, '') }),
        ...(Array.isArray(calls) && {
          tool_calls: calls.map((call) => renamed(call, (name) => names.get(name) ?? name)),
        }),
      },
    }
  })
  return JSON.stringify({ ...answer, choices })
}
