/*
 * Turns what a Java program says of a media type into its text, whether that is a string, a
 * constant or a call that parses a string. Constants are looked up by name alone, so one that the
 * table lacks gives undefined.
 */
import { oneOf, plainTextOf, type Value } from '../../program/values'

/** The constants of `MediaType`. */
const mediaTypes: Record<string, string> = Object.fromEntries(
  Object.entries({
    APPLICATION_JSON: 'application/json',
    APPLICATION_XML: 'application/xml',
    TEXT_PLAIN: 'text/plain',
    TEXT_HTML: 'text/html',
    TEXT_EVENT_STREAM: 'text/event-stream',
    SERVER_SENT_EVENTS: 'text/event-stream',
    APPLICATION_OCTET_STREAM: 'application/octet-stream',
    APPLICATION_PDF: 'application/pdf',
    MULTIPART_FORM_DATA: 'multipart/form-data',
    APPLICATION_FORM_URLENCODED: 'application/x-www-form-urlencoded',
    IMAGE_PNG: 'image/png',
    IMAGE_JPEG: 'image/jpeg',
  }).flatMap(([name, type]) => [
    [name, type],
    [`${name}_VALUE`, type],
  ]),
)

/** `MediaType.IMAGE_PNG`, `"image/png"`, `MediaType.parseMediaType("image/png")`; of several the first */
export function mediaTypeIn(said: Value | undefined): string | undefined {
  const one = oneOf(said?.is === 'list' ? said.items[0] : said)
  if (one.is !== 'outside') return plainTextOf(one)
  const isRead = /\.(?:parseMediaType|valueOf|of)\(\)$/.test(one.path)
  // `MediaType.IMAGE_PNG_VALUE` is cut down to `IMAGE_PNG_VALUE`, which the table maps to
  // `image/png`; a call is unwrapped to its first argument instead.
  return isRead ? mediaTypeIn(one.args?.[0]) : mediaTypes[one.path.split('.').at(-1)!]
}
