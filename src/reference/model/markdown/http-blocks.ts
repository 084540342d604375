import { textOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type Response } from '../../../openapi/document'
import { findOperation } from '../../../openapi/operations-of'
import { publicPart, withoutSecretVariables } from '../../../openapi/secrets/document'
import { publicValue } from '../../../openapi/secrets/value'
import { sendable } from '../../../snippets/client-code'
import { generate } from '../../../snippets/generate'
import { normalize } from '../../../snippets/normalize'
import { publicRequest } from '../../../snippets/public-request'
import { followLocalRef } from '../local-reference'
import { preferredMediaEntry } from '../media-type'
import type { ReferenceOperation } from '../operations'
import { namedExamples } from '../response-examples'
import type { Translate } from '../viewer-messages'
import { expandSchema } from './expand-schema'
import { fenced, fencedJson, singleLine } from './markdown-text'

interface Program {
  language: string
  client: string
  serverUrl?: string | undefined
}

/** An operation with a program that calls it, and what its first good response looks like. */
export function httpBlocks(
  document: OpenApiDocument,
  operation: ReferenceOperation,
  program: Program,
  translate: Translate,
): (string | undefined)[] {
  const { raw, path, method, operationId, description, deprecated, responses } = operation
  return [
    `# ${singleLine(textOf(raw.summary) || operationId || path)}`,
    `${method.toUpperCase()} ${path}`,
    description,
    deprecated ? `**${translate('Deprecated')}.**` : undefined,
    `## ${translate('Request')}`,
    fenced(
      programText(document, operation, program),
      program.language === 'shell' ? 'bash' : program.language,
    ),
    ...responseBlocks(document, responses, translate),
  ]
}

function programText(
  document: OpenApiDocument,
  { raw, path, method }: ReferenceOperation,
  { language, client, serverUrl }: Program,
): string {
  const request = sendable(normalize({ document, path, method, serverUrl }))
  const { pathItems = [] } = findOperation(document, { path, method }) ?? {}
  const servers = [raw, ...pathItems, document].flatMap((place) => ownMember(place, 'servers') ?? [])
  const baseUrl = withoutSecretVariables(request.baseUrl, servers)
  const text = generate({ language, client, request: publicRequest({ ...request, baseUrl }) })
  // What it needs to run is said once, not in each operation.
  return (language === 'shell' ? text.replace(/^(?:#.*\n|\s*\n)+/, '') : text).trim()
}

const rankOf = (status: string): number =>
  /^2\d\d$/.test(status) ? 0 : status.toUpperCase() === '2XX' ? 1 : 2

function responseBlocks(
  document: OpenApiDocument,
  responses: ReadonlyMap<string, Response>,
  translate: Translate,
): (string | undefined)[] {
  const [primary, ...others] = [...responses].sort(
    ([one], [other]) => rankOf(one) - rankOf(other) || one.localeCompare(other),
  )
  if (!primary) return []
  const [status, response] = primary
  const otherTexts = others.map(([code, { description }]) =>
    textOf(description) ? `${code} — ${textOf(description).replace(/\s+/g, ' ')}` : code,
  )
  return [
    `## ${translate('Response')} (${status})`,
    textOf(response.description),
    ...bodyBlocks(document, response, translate),
    otherTexts.length > 0 ? `${translate('Other responses')}: ${otherTexts.join('; ')}.` : undefined,
  ]
}

/** An example, or else the structure. */
function bodyBlocks(document: OpenApiDocument, { content }: Response, translate: Translate): string[] {
  const [, media = {}] = preferredMediaEntry(content) ?? []
  if (media.example !== undefined) return [fencedJson(publicValue(media.example))]
  const named = namedExamples(document, media)
  // Upgraded documents call an only example "default".
  if (named.length === 1 && named[0]!.label === 'default') return [fencedJson(publicValue(named[0]!.value))]
  if (named.length > 0) return named.flatMap(({ label, value }) => [label, fencedJson(publicValue(value))])
  if (media.schema === undefined) {
    const missing = content
      ? 'No response example or schema is documented.'
      : 'No response body is documented.'
    return [translate(missing)]
  }
  const schema = followLocalRef(document, media.schema)
  const examples = ownMember(schema, 'examples')
  const example = ownMember(schema, 'example') ?? (Array.isArray(examples) ? examples[0] : undefined)
  if (example !== undefined) return [fencedJson(publicValue(example))]
  const structure = publicPart(expandSchema(document, media.schema, translate))
  return [`${translate('Response structure')}:`, fencedJson(structure)]
}
