import { isJsonType } from '../../../base/media-type'
import { textOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type Response } from '../../../openapi/document'
import { isEventMedia } from '../../../openapi/example-value/event-text'
import { isXmlMedia } from '../../../openapi/example-value/xml-text'
import { usualMedia } from '../../../openapi/reading/body-types'
import { findOperation } from '../../../openapi/reading/operations'
import { follow } from '../../../openapi/references/resolve-reference'
import { withoutSecretVariables } from '../../../openapi/secrets/document'
import { unlessWord } from '../../../openapi/secrets/stand-in'
import { publicMarkup } from '../../../openapi/secrets/text'
import { publicValue } from '../../../openapi/secrets/value'
import { sendable } from '../../../snippets/client-code'
import { generate } from '../../../snippets/generate'
import { normalize } from '../../../snippets/normalize'
import { publicRequest } from '../../../snippets/public-request'
import { displayValue } from '../display-value'
import { withIncomingRequest } from '../incoming-request'
import { incomingHint, type ReferenceOperation } from '../operations'
import { otherRequestBodies } from '../other-request-bodies'
import { namedExamples, responseExamples } from '../response-examples'
import { callDetails, contentLines, type OperationContext } from './call-details'
import { shiftMarkdownHeadings, withClosedCode } from './foreign-markdown'
import { fenced, singleLine } from './markdown-text'

interface Program {
  language: string
  client: string
  serverUrl?: string | undefined
}

/** An operation with a program that calls it, what its first good response looks like, and all that a caller must know. */
export function httpBlocks(
  operation: ReferenceOperation,
  program: Program,
  context: OperationContext,
): (string | undefined)[] {
  const { document, translate } = context
  const { raw, path, method, operationId, description, deprecated, responses } = operation
  const [primary, ...others] = [...responses].sort(
    ([one], [other]) => rankOf(one) - rankOf(other) || one.localeCompare(other),
  )
  const examples = primary && exampleBlocks(document, primary[1])
  return [
    `# ${singleLine(textOf(raw.summary) || operationId || path)}`,
    `${method.toUpperCase()} ${path}`,
    description && withClosedCode(description),
    deprecated ? `**${translate('Deprecated')}.**` : undefined,
    `## ${translate('Request')}`,
    fenced(
      programText(document, operation, program),
      program.language === 'shell' ? 'bash' : program.language,
    ),
    ...otherRequestBodies(document, operation.requestBody).flatMap(({ label, description, value }) => [
      singleLine(label),
      description && withClosedCode(description),
      publicExample(value),
    ]),
    ...(primary
      ? [
          `## ${translate('Response')} (${primary[0]})`,
          withClosedCode(textOf(primary[1].description)),
          ...(examples ?? structureBlocks(primary[1], context)),
          others.length > 0
            ? `${translate('Other responses')}: ${others.map(inWords).join('; ')}.`
            : undefined,
        ]
      : []),
    ...callDetails(operation, context, examples ? undefined : primary?.[1]),
    ...callbackBlocks(operation, program, context),
  ]
}

/** What the API sends on account of the operation, each as an operation of its own. */
function callbackBlocks({ callbacks = [] }: ReferenceOperation, program: Program, context: OperationContext) {
  if (callbacks.length === 0) return []
  const { translate } = context
  const texts = callbacks.map((callback) =>
    shiftMarkdownHeadings(httpBlocks(callback, program, context).filter(Boolean).join('\n\n'), 2),
  )
  return [`## ${translate('Callbacks')}`, translate(incomingHint), ...texts]
}

function inWords([code, { description }]: [string, Response]): string {
  const about = textOf(description)
    .replace(/\s+/g, ' ')
    .replace(/\.? ?$/, '')
  return about ? `${code} — ${about}` : code
}

function programText(
  given: OpenApiDocument,
  operation: ReferenceOperation,
  { language, client, serverUrl }: Program,
): string {
  const { raw } = operation
  const { document, path, method, ...receiver } = withIncomingRequest(given, operation)
  const request = sendable(normalize({ document, path, method, serverUrl, ...receiver }))
  const { pathItems = [] } = findOperation(document, { path, method }) ?? {}
  const servers = [raw, ...pathItems, document].flatMap((place) => ownMember(place, 'servers') ?? [])
  const baseUrl = withoutSecretVariables(request.baseUrl, servers)
  const text = generate({ language, client, request: publicRequest({ ...request, baseUrl }) })
    // What is to be filled in stays legible in an address.
    .replace(/%7B%7B([\w.-]+)%7D%7D/g, '{{$1}}')
  // What it needs to run is said once, not in each operation.
  return (language === 'shell' ? text.replace(/^(?:#.*\n|\s*\n)+/, '') : text).trim()
}

const rankOf = (status: string): number =>
  /^2\d\d$/.test(status) ? 0 : status.toUpperCase() === '2XX' ? 1 : 2

const publicExample = (value: unknown, language = 'json'): string =>
  fenced(displayValue(publicValue(value, '', unlessWord)), language)

/** Undefined where the document shows none. */
function exampleBlocks(document: OpenApiDocument, response: Response): string[] | undefined {
  const [type = '', media = {}] = usualMedia(response.content, document) ?? []
  // How XML and events spell their fields, no list of them can tell as well.
  if (isXmlMedia(type) || isEventMedia(type)) {
    const examples = responseExamples(document, response)
    return examples.flatMap(({ label, body }) => [
      // Upgraded documents call an only example "default".
      ...(label && !(examples.length === 1 && label === 'default') ? [label] : []),
      fenced(publicMarkup(body.trim(), unlessWord), isXmlMedia(type) ? 'xml' : 'text'),
    ])
  }
  const shown = (value: unknown) =>
    publicExample(value, typeof value === 'string' && !isJsonType(type) ? 'text' : 'json')
  if (media.example !== undefined) return [shown(media.example)]
  const named = namedExamples(document, media)
  if (named.length === 1 && named[0]!.label === 'default') return [shown(named[0]!.value)]
  if (named.length > 0)
    return named.flatMap(({ label, description, value }) => [
      label,
      ...(description ? [withClosedCode(description)] : []),
      shown(value),
    ])
  const schema = follow(media.schema, document)
  const examples = ownMember(schema, 'examples')
  const example = ownMember(schema, 'example') ?? (Array.isArray(examples) ? examples[0] : undefined)
  return example === undefined ? undefined : [shown(example)]
}

function structureBlocks(response: Response, context: OperationContext): string[] {
  const { translate } = context
  const lines = contentLines(response, context)
  if (lines.length > 0) return [`${translate('Response structure')}:`, lines.join('\n')]
  const missing = response.content
    ? 'No response example or schema is documented.'
    : 'No response body is documented.'
  return [translate(missing)]
}
