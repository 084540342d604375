import { recordOf, textOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type RequestBody, type Response } from '../../../openapi/document'
import { follow } from '../../../openapi/references/resolve-reference'
import { schemasByMediaType } from '../media-type'
import type { ReferenceOperation } from '../operations'
import { responseLinks } from '../response-links'
import { compareStatus } from '../response-status'
import { type Credential, signInChoices } from '../sign-in'
import { fieldSpellings, listSpelling, spelling } from '../spelling'
import type { Translate } from '../viewer-messages'
import { indented, type SchemaWriter, withProse } from './schema-writer'

/** What an operation's text needs of the whole that it is part of. */
export interface OperationContext {
  document: OpenApiDocument
  translate: Translate
  schemas: SchemaWriter
  /** Where a way to sign in is described; undefined when that belongs to the operation's own text. */
  signInLink?: (credential: Credential) => string
}

/**
 * All that a caller has to know beyond an example: who may call, with what, and what may come back.
 *
 * @param told the response whose body was described before
 */
export function callDetails(
  operation: ReferenceOperation,
  context: OperationContext,
  told?: Response,
): string[] {
  return [
    ...signInBlocks(operation, context),
    ...parameterBlocks(operation, context),
    ...bodyBlocks(operation, context),
    ...responseBlocks(operation, context, told),
    ...linkBlocks(operation, context),
  ]
}

const list = (title: string, lines: string[]): string[] => (lines.length > 0 ? [title, lines.join('\n')] : [])

export function signInBlocks(
  operation: ReferenceOperation,
  { document, translate, signInLink }: OperationContext,
) {
  const choices = signInChoices(operation, document)
  const lines = choices.flatMap((credentials) => {
    if (credentials.length === 0) return [`- ${translate('Optional')}`]
    const needed = credentials.map((credential) => {
      const name = signInLink?.(credential) ?? credentialTitle(credential, translate)
      return [name, ...credential.scopes.map((scope) => `\`${scope.name}\``)].join(' ')
    })
    const about = signInLink
      ? []
      : credentials.flatMap((credential) => credentialLines(credential, translate))
    return [`- ${needed.join(' + ')}`, ...indented(about)]
  })
  const title = `## ${translate('Authentication')}`
  return list(choices.length > 1 ? `${title}\n\n${translate('Any one of these:')}` : title, lines)
}

/** "API key `petKey` (header: X-Key)": the sample has the name in place of the value. */
export const credentialTitle = ({ kind, name, place }: Credential, translate: Translate): string =>
  `${translate(kind)} \`${name}\`${place ? ` (${place})` : ''}`

/** Where it comes from, and what it can allow. */
export const credentialLines = (
  { description, hint, addresses, scopes }: Credential,
  translate: Translate,
): string[] => [
  ...(hint ? [`- ${translate(hint)}`] : []),
  ...(description ? withProse(`- ${translate('Description')}`, description) : []),
  ...addresses.map(({ label, url, flow }) => `- ${translate(label)}${flow ? ` (${flow})` : ''}: ${url}`),
  ...scopes.flatMap(({ name, meaning }) => (meaning ? withProse(`- \`${name}\``, meaning) : [])),
]

const code = (text: string): string => `\`${text}\``

function parameterBlocks(
  { parameters }: ReferenceOperation,
  { document, translate, schemas }: OperationContext,
) {
  const lines = parameters.flatMap((parameter) => {
    const { name = '', required, description, schema, content } = parameter
    const [type, media] = Object.entries(recordOf(content))[0] ?? []
    const sent = listSpelling(parameter, document)
    const place = [textOf(parameter.in), type && code(type), ...spelling(parameter), sent && code(sent)]
      .filter(Boolean)
      .join(', ')
    const written = schema ?? ownMember(media, 'schema')
    return schemas.field({ name, schema: written, required: required === true }, { place, description })
  })
  return list(`## ${translate('Parameters')}`, lines)
}

function bodyBlocks({ requestBody }: ReferenceOperation, context: OperationContext) {
  if (!requestBody) return []
  const { translate } = context
  return [
    `## ${translate('Request body')}`,
    textOf(requestBody.description),
    contentLines(requestBody, context, true).join('\n'),
  ]
}

/**
 * What a body holds, by media type where that makes a difference.
 *
 * @param isInPlace describes a named schema here, too
 */
export function contentLines(
  { content = {}, required }: RequestBody | Response,
  { document, translate, schemas }: OperationContext,
  isInPlace = false,
): string[] {
  return schemasByMediaType(content, document).flatMap(({ types, written }) => {
    const { type, fields } = schemas.contents(written, isInPlace)
    const head = [
      `${types.map(code).join(', ')}: ${type}`,
      required === true && `**${translate('required')}**`,
    ]
    return [
      `- ${head.filter(Boolean).join(' · ')}`,
      ...indented([...fields, ...encodingLines(content[types[0]!])]),
    ]
  })
}

const encodingLines = (media: unknown): string[] =>
  fieldSpellings(media).map(({ name, mediaType, ways }) => {
    const all = mediaType ? [code(mediaType), ...ways] : ways
    return `- ${code(name)} → ${all.join(', ')}`
  })

/** The bodies and headers of all answers; those of several codes are mostly the same, and told once. */
function responseBlocks(
  { responses }: ReferenceOperation,
  context: OperationContext,
  told: Response | undefined,
) {
  const codesByText = new Map<string, string[]>()
  for (const [status, response] of [...responses].sort(([a], [b]) => compareStatus(a, b))) {
    const lines = [
      ...(response === told ? [] : contentLines(response, context)),
      ...headerLines(response, context),
    ]
    const text = indented(lines).join('\n')
    if (text) codesByText.set(text, [...(codesByText.get(text) ?? []), status])
  }
  const lines = [...codesByText].flatMap(([text, codes]) => [`- ${codes.map(code).join(', ')}`, text])
  return list(`## ${context.translate('Responses')}`, lines)
}

const headerLines = ({ headers }: Response, { document, schemas }: OperationContext): string[] =>
  Object.entries(recordOf(headers)).flatMap(([name, written]) => {
    const { schema, required, description } = recordOf(follow(written, document))
    return schemas.field({ name, schema, required: required === true }, { place: 'header', description })
  })

/** What can be called with something out of an answer. */
function linkBlocks({ responses }: ReferenceOperation, { document, translate }: OperationContext) {
  const lines = [...responses].flatMap(([status, response]) =>
    responseLinks(response, document).map(({ name, target, parameters, description }) => {
      const values = parameters.map(([key, value]) => code(`${key} = ${value}`))
      return withProse(
        `- ${code(status)} ${code(name)} → ${code(target)}${values.length > 0 ? ` · ${values.join(', ')}` : ''}`,
        description,
      ).join('\n')
    }),
  )
  return list(`## ${translate('Links')}`, lines)
}
