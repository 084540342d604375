/*
 * Collects the saved responses of an operation's requests under their status and describes each
 * status with headers and content. One pass groups the responses; headersOf then works on a whole
 * group, while readSample turns single bodies into samples that go to contentOf together. Names,
 * header values and bodies pass through the helpers for secrets on the way. When no response was
 * saved, the Accept header of a request is the fallback.
 */
import { mediaTypeOf } from '../../base/media-type'
import type { Response } from '../document'
import { isCredential } from '../secrets/credentials'
import { asRemoved } from '../secrets/stand-in'
import { publicMarkup } from '../secrets/text'
import { publicExample } from '../secrets/value'
import { withoutSecrets } from '../secrets/without-secrets'
import { contentOf, type Sample } from './build-body'
import { groupBy } from './group-by'
import { schemaOf, schemaOfAll, typedValue } from './infer-schema'
import type { PlacedRequest } from './placed-request'
import { readLooseJson } from './read-json'
import type { SourceResponse } from './source-api'

/** The saved responses of all requests of an operation as examples, by status. */
export function responsesOf(group: readonly PlacedRequest[]): Record<string, Response> {
  const saved = group.flatMap(({ responses }) => responses)
  if (saved.length === 0) return { 200: { description: 'Success', ...acceptedContent(group) } }
  // A status of 0, 600 or none at all goes under "default"; 404 becomes the key "404".
  const byStatus = groupBy(saved, ({ status }) =>
    status && status >= 100 && status < 600 ? String(status) : 'default',
  )
  return Object.fromEntries(
    [...byStatus].map(([status, responses]) => {
      // Responses without a body give no sample, so a status that has only such responses gets no
      // content.
      const samples = responses.filter(({ text }) => text).map(readSample)
      const headers = headersOf(responses)
      return [
        status,
        {
          description: withoutSecrets(responses[0]!.name || 'Response'),
          ...(headers && { headers }),
          ...(samples.length > 0 && { content: contentOf(samples) }),
        },
      ]
    }),
  )
}

/** Set by whatever server and network an answer comes through, described elsewhere, or about one visitor alone. */
const serverHeaders =
  /^(?:content-(?:type|length|encoding|security-policy.*)|date|server|connection|keep-alive|transfer-encoding|trailer|vary|via|age|alt-svc|nel|report-to|(?:set-)?cookie|strict-transport-security|referrer-policy|(?:access-control|cf|x-amz-cf|x-served|x-cache|x-powered|x-content-type|x-frame|x-xss)(?:-.+)?)$/i

function headersOf(responses: readonly SourceResponse[]): Response['headers'] {
  const found = responses
    .flatMap(({ headers }) => headers)
    .filter(({ name }) => name && !serverHeaders.test(name))
  // With undefined, responsesOf leaves the headers key out instead of writing an empty object.
  if (found.length === 0) return undefined
  // X-Page and x-page become one entry, spelled as in its first use.
  const byName = groupBy(found, ({ name }) => name.toLowerCase())
  return Object.fromEntries(
    [...byName.values()].map((uses) => {
      const { name } = uses[0]!
      // A credential loses its value but not its name: if no value remains, the header is still
      // listed, as a plain string.
      const values = uses
        .filter(({ value }) => !isCredential(name, value))
        .map(({ value }) => typedValue(withoutSecrets(value)))
      return [
        name,
        values.length > 0
          ? { schema: schemaOfAll(values), example: values[0] }
          : { schema: { type: 'string' } },
      ]
    }),
  )
}

function readSample({ name: label, headers, text }: SourceResponse): Sample {
  const mediaType = mediaTypeOf(headers.find(({ name }) => /^content-type$/i.test(name))?.value ?? '')
  // A body without a media type is tried as JSON, too, and becomes plain text if that fails.
  const json = !mediaType || mediaType.includes('json') ? readLooseJson(text) : undefined
  return json
    ? {
        label,
        mediaType: mediaType || 'application/json',
        schema: schemaOf(json.value, json.holdsPlace),
        example: publicExample(json.value, asRemoved),
      }
    : { label, mediaType: mediaType || 'text/plain', schema: { type: 'string' }, example: publicMarkup(text) }
}

/** Without an answer at hand the request still says what it expects. */
function acceptedContent(group: readonly PlacedRequest[]): Pick<Response, 'content'> | undefined {
  const accepted = group
    .flatMap(({ headers }) => headers)
    .find(({ name, value }) => /^accept$/i.test(name) && /^\s*[\w.+-]+\/[\w.+-]+\s*$/.test(value))
  return accepted && { content: { [accepted.value.trim().toLowerCase()]: {} } }
}
