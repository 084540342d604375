import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { exceedsContext } from './service-failure'
import { renamed, withPlainNames } from './tool-names'

// Services that speak chat completions differ. What one of them has refused, it is not sent again.

const refusals = [
  { habit: 'other name of the limit', words: /max_completion_tokens/i, member: 'max_tokens' },
  // Either name is unknown, or the limit is higher than the service allows: some count it as a part of the request.
  {
    habit: 'no limit',
    words: /max_(?:completion_)?tokens|context[ _-]?(?:length|size|window)/i,
    member: 'max_tokens',
  },
  {
    habit: 'no JSON mode',
    words: /response_format|json[ _-]?(?:mode|object|schema)/i,
    member: 'response_format',
  },
  {
    habit: 'no system role',
    words: /system (?:role|message|prompt|instruction)|roles? must alternate/i,
    member: 'messages',
  },
] as const

export type Habit = (typeof refusals)[number]['habit']

/** What to change when a request was refused; undefined when nothing that we can change was named. */
export const habitBehind = (
  status: number,
  text: string,
  habits: ReadonlySet<Habit>,
  body: JsonObject,
): Habit | undefined =>
  // Templates of local models fail with 500.
  [400, 422, 500].includes(status)
    ? refusals.find(
        ({ habit, words, member }) => !habits.has(habit) && body[member] !== undefined && words.test(text),
      )?.habit
    : undefined

/** Whether it was the function tools: then the same is asked in words. Local servers say so in many ways. */
export const refusesTools = (status: number, text: string, { tools }: JsonObject): boolean =>
  tools !== undefined &&
  [400, 422, 500, 501].includes(status) &&
  !exceedsContext(status, text) &&
  /\btools?\b|\bfunctions?\b/i.test(text)

/** A request as a service with these habits takes it; `names` leads back from its tool names to ours. */
export function fittedRequest(request: JsonObject, habits: ReadonlySet<Habit>) {
  const { max_tokens: limit, response_format: format, ...body } = request
  if (limit !== undefined && !habits.has('no limit')) {
    body[habits.has('other name of the limit') ? 'max_completion_tokens' : 'max_tokens'] = limit
  }
  if (format !== undefined && !habits.has('no JSON mode')) body.response_format = format
  if (habits.has('no system role')) body.messages = inTurns(listOf(body.messages).map(recordOf))
  return withPlainNames(body)
}

/** Some models know only two voices, which take turns. */
function inTurns(messages: JsonObject[]): JsonObject[] {
  const turns: JsonObject[] = []
  for (const message of messages) {
    const role = message.role === 'system' ? 'user' : message.role
    const last = turns.at(-1)
    if (role === 'user' && last?.role === role) last.content = `${last.content}\n\n${message.content}`
    else turns.push({ ...message, role })
  }
  return turns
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
