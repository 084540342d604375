/*
 * Turns the saved responses of a group of requests into OpenAPI responses keyed by status. Each
 * body that has text becomes a sample through readSample, and contentOf joins the samples of one
 * status. With nothing saved, a single 200 is made up, its media type taken from an Accept header
 * if one fits.
 */
import type { Response } from '../../../openapi/document'
import { contentOf, mediaTypeOf, type Sample } from './build-body'
import type { PlacedRequest } from './build-document'
import { asRemoved, openExample, openMarkup, openText } from './credentials'
import { groupBy } from './group-by'
import { schemaOf } from './infer-schema'
import { readJson } from './read-json'
import type { SourceResponse } from './source-api'

/** The saved responses of all requests of an operation as examples, by status. */
export function responsesOf(group: readonly PlacedRequest[]): Record<string, Response> {
  const saved = group.flatMap(({ responses }) => responses)
  if (saved.length === 0) return { 200: { description: 'Success', ...acceptedContent(group) } }
  // A missing status, 0 or 999 goes under 'default'; 204 becomes the key "204".
  const byStatus = groupBy(saved, ({ status }) =>
    status && status >= 100 && status < 600 ? String(status) : 'default',
  )
  return Object.fromEntries(
    [...byStatus].map(([status, responses]) => {
      // An empty body gives no sample, so a status with only such bodies keeps its description and
      // gets no content.
      const samples = responses.filter(({ text }) => text).map(readSample)
      return [
        status,
        {
          description: openText(responses[0]!.name || 'Response'),
          ...(samples.length > 0 && { content: contentOf(samples) }),
        },
      ]
    }),
  )
}

function readSample({ name: label, mediaType: stated = '', text }: SourceResponse): Sample {
  const mediaType = mediaTypeOf(stated)
  // JSON is tried for an unstated type too. What can't be read falls through to the text branch
  // under its stated type.
  const json = !mediaType || mediaType.includes('json') ? readJson(text) : undefined
  return json
    ? {
        label,
        mediaType: mediaType || 'application/json',
        schema: schemaOf(json.value),
        example: openExample(json.value, asRemoved),
      }
    : { label, mediaType: mediaType || 'text/plain', schema: { type: 'string' }, example: openMarkup(text) }
}

/** Without an answer at hand the request still says what it expects. */
function acceptedContent(group: readonly PlacedRequest[]): Pick<Response, 'content'> | undefined {
  const accepted = group
    .flatMap(({ headers }) => headers)
    .find(({ name, value }) => /^accept$/i.test(name) && /^\s*[\w.+-]+\/[\w.+-]+\s*$/.test(value))
  return accepted && { content: { [accepted.value.trim().toLowerCase()]: {} } }
}
