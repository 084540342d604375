export interface BodyFormat {
  /** The media type; "None" for no body. */
  type: string
  /** What a button has room for, or the key of a text that says it. */
  short: string | { key: string }
}

/** What a request without a body says instead of a media type. */
export const noBody = 'None'

const usualFormats: readonly BodyFormat[] = [
  { type: noBody, short: { key: 'debug.msg.none' } },
  { type: 'application/json', short: 'JSON' },
  { type: 'multipart/form-data', short: 'Form-data' },
  { type: 'application/x-www-form-urlencoded', short: 'URL-encoded' },
  { type: 'application/x-ndjson', short: 'NDJSON' },
  { type: 'application/xml', short: 'XML' },
  { type: 'text/yaml', short: 'YAML' },
  { type: 'text/plain', short: { key: 'request.message.type.text' } },
]

/**
 * All formats, each once.
 *
 * @param documented stand first
 * @param others last: those that somebody has added
 */
export function offeredFormats(documented: readonly string[], others: readonly string[]): BodyFormat[] {
  const usual = usualFormats.map(({ type }) => type)
  const types = new Set([...documented, ...usual, ...others])
  // Those of documents differ at their ends.
  const shortOf = (type: string) =>
    documented.includes(type) ? type.replace(/^application\/(?:vnd\.)?/, '') : type
  return [...types].map(
    (type) => usualFormats.find((each) => each.type === type) ?? { type, short: shortOf(type) },
  )
}

const mediaType = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/

/** What was typed as a media type; nothing when it is none. */
export function readMediaType(typed: string): string | undefined {
  const type = typed.trim().toLowerCase()
  return mediaType.test(type) ? type : undefined
}
