import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'

/** The object or list that a text holds; undefined for all other texts. */
export function parseJsonLoose(text: string): unknown {
  return /^\s*[{[]/.test(text) ? tryJson(text) : undefined
}

/** What a server calls its event: by name, or inside of its data, as model services do. */
export function classifySseEvent(eventName: string, data = ''): string {
  if (data.trim() === '[DONE]') return 'done'
  const name = eventName.trim()
  if (name && name !== 'message') return name
  const value = parseJsonLoose(data)
  if (!isRecord(value)) return 'message'
  const named = [value.type, value.object].find((text) => typeof text === 'string' && text.trim())
  return typeof named === 'string' ? named.trim() : 'message'
}
