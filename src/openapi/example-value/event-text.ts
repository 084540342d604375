import { isRecord } from '../../base/record'

const eventFields = new Set(['event', 'id', 'retry', 'data'])

export const isEventMedia = (mediaType: string): boolean => /event-stream/i.test(mediaType)

/** A value as an event of a stream: since version 3.2 its schema may describe the event's own fields, not only the data. */
export function eventText(value: unknown): string {
  const isEvent =
    isRecord(value) && 'data' in value && Object.keys(value).every((key) => eventFields.has(key))
  const lines = Object.entries(isEvent ? value : { data: value }).flatMap(([name, content]) =>
    (typeof content === 'string' ? content : JSON.stringify(content))
      .split(/\r\n?|\n/)
      .map((line) => `${name}: ${line}`),
  )
  return `${lines.join('\n')}\n\n`
}
