import { textBlob } from '../base/text-blob'
import type { FromWindow } from './line'

/** What is sent, with one text that may also be a blob of its JSON: the page needs no time for that, however long. */
export type WithLongText<Payload, Name extends keyof Payload> = Omit<Payload, Name> & {
  [Text in Name]: Payload[Text] | Blob
}

/** The host reads the blob as the text. */
export const asPayload = <Payload, Name extends keyof Payload>(request: WithLongText<Payload, Name>) =>
  request as unknown as Payload

/** Shorter ones are sent as they are. */
export const longText = 250_000

/** A text as a request may carry it. */
export async function asLongText(text: string): Promise<string | Blob> {
  if (text.length < longText) return text
  return new Blob(['"', await textBlob(text, (piece) => JSON.stringify(piece).slice(1, -1)), '"'])
}

/** A message as it travels. */
export function packed(message: FromWindow): string | Blob {
  const fields = Object.entries(message.payload ?? {})
  const [name, text] = fields.find(([, value]) => value instanceof Blob) ?? []
  if (name === undefined) return JSON.stringify(message)
  const payload = { ...Object.fromEntries(fields), [name]: undefined, more: 0 }
  const json = JSON.stringify({ ...message, payload })
  return new Blob([json.slice(0, -'"more":0}}'.length), `${JSON.stringify(name)}:`, text, '}}'])
}
