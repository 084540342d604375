import type { FromWindow } from './line'

/** What is sent, with a `text` that may also be a blob of its JSON: the page needs no time for that, however long. */
export type WithLongText<Payload extends { text: string }> = Omit<Payload, 'text'> & { text: string | Blob }

/** The host reads the blob as the text. */
export const asPayload = <Payload extends { text: string }>(request: WithLongText<Payload>) =>
  request as unknown as Payload

/** A message as it travels. */
export function packed(message: FromWindow): string | Blob {
  const { text, ...payload } = (message.payload ?? {}) as { text?: unknown }
  if (!(text instanceof Blob)) return JSON.stringify(message)
  const json = JSON.stringify({ ...message, payload: { ...payload, more: 0 } })
  return new Blob([json.slice(0, -'"more":0}}'.length), '"text":', text, '}}'])
}
