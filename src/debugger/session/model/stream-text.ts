import { isRecord } from '../../../base/record'
import { parseJsonLoose } from './classify-sse-event'
import type { StreamEvent } from './stream-event'

/** Whose way of streaming a text the events follow. */
export type StreamProvider = 'openai' | 'anthropic' | 'generic'

/** The text that a model has streamed so far. */
export interface StreamTextState {
  provider: StreamProvider
  markdown: string
  /** The stream said that it is complete. */
  done: boolean
  /** What it was read from: the next state goes on from here. */
  frames: readonly StreamEvent[]
  customPath?: string
}

const anthropicTypes = [
  'ping',
  'message_start',
  'message_delta',
  'message_stop',
  'content_block_start',
  'content_block_delta',
  'content_block_stop',
]

/** @param customPath where the text stands in each event, such as "choices[0].delta.content" */
export function streamProviderOf(events: readonly StreamEvent[], customPath = ''): StreamProvider | 'custom' {
  if (customPath.trim()) return 'custom'
  for (const event of events) {
    if (event.direction !== 'in' || event.kind === 'done') continue
    const provider = providerOf(frameOf(event))
    if (provider !== 'generic') return provider
  }
  return 'generic'
}

/** Goes on from the state before, also when the list has dropped its oldest events meanwhile. */
export function assembleStreamText(
  previous: StreamTextState | undefined,
  events: readonly StreamEvent[],
  customPath?: string,
): StreamTextState {
  const path = customPath?.trim() ? customPath : undefined
  const known = previous && previous.customPath === path ? countKnown(previous.frames, events) : 0
  let { provider, markdown, done }: Omit<StreamTextState, 'frames'> =
    previous && known > 0 ? previous : { provider: 'generic', markdown: '', done: false }
  for (const event of events.slice(known)) {
    if (event.direction !== 'in') continue
    if (event.kind === 'done') {
      done = true
      continue
    }
    const frame = frameOf(event)
    if (provider === 'generic') provider = providerOf(frame)
    markdown += path ? textAt(frame, path) : textOf(frame, provider)
  }
  return { provider, markdown, done, frames: events, customPath: path }
}

/** How many of the events were there before; none when the lists don't join. */
function countKnown(before: readonly StreamEvent[], events: readonly StreamEvent[]): number {
  const start = events[0] ? before.indexOf(events[0]) : -1
  if (start < 0) return 0
  const shared = before.length - start
  return before.every((event, index) => index < start || event === events[index - start]) ? shared : 0
}

const frameOf = ({ data }: StreamEvent): unknown => (typeof data === 'string' ? parseJsonLoose(data) : data)

function providerOf(frame: unknown): StreamProvider {
  if (!isRecord(frame)) return 'generic'
  const { type, object, choices } = frame
  if (object === 'chat.completion.chunk' || Array.isArray(choices)) return 'openai'
  if (typeof type !== 'string') return 'generic'
  if (anthropicTypes.includes(type)) return 'anthropic'
  return type.startsWith('response.') || type === 'chat.completion.chunk' ? 'openai' : 'generic'
}

function textOf(frame: unknown, provider: StreamProvider): string {
  if (!isRecord(frame)) return ''
  const { type, delta, choices } = frame
  if (provider === 'anthropic') {
    return type === 'content_block_delta' && isRecord(delta) ? textual(delta.text) : ''
  }
  if (provider !== 'openai') return ''
  if (typeof type === 'string' && type.startsWith('response.') && typeof delta === 'string') return delta
  if (!Array.isArray(choices)) return ''
  return choices
    .map((choice) => (isRecord(choice) && isRecord(choice.delta) ? textual(choice.delta.content) : ''))
    .join('')
}

const textual = (value: unknown): string => (typeof value === 'string' ? value : '')

function textAt(frame: unknown, path: string): string {
  let value = frame
  const names = path.replace(/\[(\d+)\]/g, '.$1').split('.')
  for (const name of names.map((part) => part.trim()).filter(Boolean)) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return ''
    value = (value as Record<string, unknown>)[name]
  }
  if (value === undefined || value === null) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}
