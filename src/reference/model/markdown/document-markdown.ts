/*
 * Writes a whole API document as one Markdown text, together with the sections it is joined from.
 * The navigation groups are walked once, and two lists grow side by side: the lines of the table
 * of contents and the sections they lead to, while two maps keep the ids for links. Operations,
 * schemas and server variables are written through one shared schema writer. The opening, the
 * sign-in sections and the contents are put in front at the end, because the note on placeholders
 * and the contents depend on the finished details.
 */
import { errorText } from '../../../base/error-text'
import { hasBraces } from '../../../base/names-in-braces'
import { recordOf } from '../../../base/record'
import type { OpenApiDocument, Server } from '../../../openapi/document'
import { digitsFrom } from '../../../openapi/exact-json'
import { serverAddress, serversOf } from '../../../openapi/reading/servers'
import { detectVersion } from '../../../openapi/version'
import { documentTerms, introductionOf } from '../document-terms'
import { furtherReadingText } from '../further-reading'
import { type ApiReference, loadApiReference } from '../load-api-reference'
import { linkedGroup, type NavigationGroup, untagged } from '../navigation-groups'
import { incomingHint, linkedOperation, type ReferenceOperation } from '../operations'
import { allCredentials, type Credential } from '../sign-in'
import { type Translate, translatorOf, type ViewerMessages } from '../viewer-messages'
import { credentialLines, credentialTitle, type OperationContext } from './call-details'
import { asProse, shiftMarkdownHeadings, withClosedCode, withHeadingsBelow } from './foreign-markdown'
import { codeSpan, escaped, singleLine } from './markdown-text'
import { operationText } from './operation-markdown'
import { createSchemaWriter, indented, type SchemaWriter } from './schema-writer'
import { sectionIds } from './section-ids'

/** What an exported document says in its own words. */
export interface DocsExportLabels {
  /** Of these texts, as HTML names it. */
  language: string
  operationMessages: ViewerMessages
  /** What stands above a quote of each kind. */
  callouts: Record<string, string>
  version: string
  baseUrl: string
  tableOfContents: string
  noOperations: string
  /** What "{{token}}" in an example means. */
  placeholders: string
  /** "{brand}" stands for the program's name. */
  generatedBy: string
  selfHostLabel: string
  selfHostTitle: string
}

/**
 * One block of the text. Without an `id` it continues the section before it, as a group's
 * description does.
 */
export interface DocsSection {
  markdown: string
  /** Names what the table of contents leads to. */
  id?: string
}

interface DocsMarkdown {
  title: string
  markdown: string
  /** What the Markdown is made of, one after the other. */
  sections: DocsSection[]
  /** The id of the section that a link in a description means, such as "#operation/listPets". */
  idOf(link: string): string | undefined
}

/**
 * A whole document for people to read.
 *
 * @param options.isLinked the table of contents leads to the sections by their ids
 * @param options.text where its numbers come from: JavaScript can't hold 9223372036854775807
 */
export async function buildDocsMarkdown(
  input: unknown,
  labels: DocsExportLabels,
  { isLinked = false, text = '' } = {},
): Promise<DocsMarkdown> {
  const { document, operations, navigationGroups } = await loadAsShown(input)
  const translate = translatorOf(labels.operationMessages)
  const title = textIn(document.info?.title) ?? 'API Documentation'
  const exact = digitsFrom(text)
  const link = (text: string, id: string) => (isLinked ? `[${text}](#${id})` : text)
  const credentials = allCredentials(document)
  const context: OperationContext = {
    document,
    translate,
    schemas: createSchemaWriter(document, translate, link),
    // The number has to agree with `signInSections`, which counts the same list from 1: the second
    // credential is `sign-in-2` in both.
    signInLink: (credential) =>
      link(
        credentialTitle(credential, translate),
        `sign-in-${credentials.findIndex(({ name }) => name === credential.name) + 1}`,
      ),
  }
  const contents: string[] = []
  const details: DocsSection[] = []
  // Keyed by the object itself, so a lookup has to bring the very operation that a group holds.
  // Undefined is allowed as a key for links that lead nowhere; nothing is stored under it.
  const ids = new Map<ReferenceOperation | undefined, string>()
  const groupIds = new Map<NavigationGroup | undefined, string>()
  const newId = sectionIds()
  for (const group of navigationGroups) {
    // `operations` means those of the group from here on; `idOf` below uses the document's full
    // list.
    const { label: name, description, externalDocs, operations } = group
    // These names are the program's own words and get translated; a tag's name is the author's and
    // stays.
    const label = operations[0]?.isIncoming || name === untagged ? translate(name) : name
    // Cuts a leading kind from the id: `tag:limits` would leave `limits`.
    const groupId = newId('group', group.id.replace(/^[\w-]+:/, ''))
    groupIds.set(group, groupId)
    const count = operations.length > 0 ? ` (${operations.length})` : ''
    contents.push(`- ${link(`**${escaped(label)}**`, groupId)}${count}`)
    details.push({ id: groupId, markdown: `## ${escaped(label)}` })
    if (description) details.push({ markdown: withHeadingsBelow(2, asProse(description)) })
    if (operations[0]?.isIncoming) details.push({ markdown: translate(incomingHint) })
    const further = furtherReadingText(externalDocs)
    if (further) details.push({ markdown: further })
    for (const operation of operations) {
      const id = newId('operation', operation.id)
      // An operation with two tags is written twice, with a new id each time; links lead to the
      // first.
      ids.set(operation, ids.get(operation) ?? id)
      contents.push(`  - ${link(contentsEntry(operation), id)}`)
      // Digits are restored in the finished text, where numbers are no longer JavaScript values.
      // The end is trimmed because the sections are joined with a blank line.
      const markdown = exact(textOrProblem(operation, context)).trimEnd()
      details.push({ id, markdown })
    }
  }
  // By now all operations have been written through this writer.
  const schemas = context.schemas.sections()
  if (schemas.length > 0) {
    const title = translate('Schemas')
    contents.push(`- ${link(`**${title}**`, 'schemas')} (${schemas.length})`)
    details.push({ id: 'schemas', markdown: `## ${title}` })
    for (const { id, markdown } of schemas) details.push({ id, markdown: exact(markdown) })
  }
  const contentsLines = contents.length > 0 ? contents : [labels.noOperations]
  // Looks at the details alone: the opening keeps server variables in braces, and those are
  // explained beside the address.
  const hasPlaceholders = details.some(({ markdown }) => hasBraces(markdown))
  const sections = [
    ...openingBlocks(document, title, labels, context.schemas, translate).map((markdown) => ({ markdown })),
    ...signInSections(credentials, translate),
    ...(hasPlaceholders ? [{ markdown: labels.placeholders }] : []),
    { id: 'contents', markdown: [`## ${labels.tableOfContents}`, ...contentsLines].join('\n') },
    ...details,
  ]
  const markdown = `${sections.map((section) => section.markdown).join('\n\n')}\n`
  // Groups come first; when none is meant, the lookup gives undefined and the operations are
  // tried.
  const idOf = (link: string) =>
    groupIds.get(linkedGroup(navigationGroups, link)) ?? ids.get(linkedOperation(operations, link))
  return { title, markdown, sections, idOf }
}

function openingBlocks(
  document: OpenApiDocument,
  title: string,
  labels: DocsExportLabels,
  schemas: SchemaWriter,
  translate: Translate,
): string[] {
  const { info } = document
  const version = textIn(info?.version)
  const introduction = introductionOf(info)
  const addresses = serversOf(document).flatMap(({ server }) => serverLines(document, server, schemas))
  return [
    `# ${escaped(title)}`,
    ...(version ? [`**${labels.version}:** ${escaped(version)}`] : []),
    ...(introduction ? [withHeadingsBelow(1, asProse(introduction))] : []),
    ...aboutLines(info, translate),
    ...[furtherReadingText(document.externalDocs) ?? []].flat(),
    ...(addresses.length > 0 ? [`## ${labels.baseUrl}`, addresses.join('\n')] : []),
  ]
}

/** Whom to ask, and what one may do with the API. */
function aboutLines(info: unknown, translate: Translate): string[] {
  const lines = documentTerms(info).map(({ label, places }) => {
    // An address that merely ends in its text, such as one with `mailto:` in front, is told once.
    const told = places.map(({ text, url }) =>
      url.endsWith(text) || !url ? escaped(text) : `${escaped(text)} — ${url}`,
    )
    return `- ${translate(label)}: ${told.join(', ')}`
  })
  return lines.length > 0 ? [lines.join('\n')] : []
}

/** A document in progress is exported as the viewer shows it, although it may not be valid yet. */
async function loadAsShown(input: unknown): Promise<ApiReference & { document: OpenApiDocument }> {
  let reference = await loadApiReference(input, { validateOptions: { validateResult: false } })
  // A 3.x document that can't be upgraded gets a second chance as it stands, which takes only
  // `openapi` and `info`. Others keep their first error; if the second try fails, its error
  // replaces the first.
  if (reference.error && detectVersion(input)?.startsWith('3.')) {
    reference = await loadApiReference(input, { autoUpgrade: false })
  }
  const { document, error } = reference
  if (!document) throw error ?? new Error('The input is not a valid OpenAPI document.')
  return { ...reference, document }
}

/**
 * Blank text counts as missing, so a title of spaces falls back to the default.
 */
const textIn = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined

/** Its variables stay in it: they are told below. */
function serverLines(document: OpenApiDocument, server: Server, schemas: SchemaWriter): string[] {
  // Only the `url` is handed over, without the variables, so nothing can be filled in: `/{v}`
  // keeps its braces.
  const url = serverAddress(document, { url: server.url })
  const description = textIn(server.description)
  // A variable is written like an optional string field, which brings its `enum`, default and
  // description into the usual form.
  const variables = Object.entries(recordOf(server.variables)).flatMap(([name, variable]) =>
    schemas.field({ name, schema: { type: 'string', ...recordOf(variable) }, required: false }),
  )
  return [`- ${codeSpan(url)}${description ? ` — ${escaped(description)}` : ''}`, ...indented(variables)]
}

function contentsEntry({ method, path, summary }: ReferenceOperation): string {
  // An operation without a summary goes by its method and path.
  const isTold = [path, `${method.toUpperCase()} ${path}`].includes(summary)
  return `\`${method.toUpperCase()}\` ${codeSpan(path)}${isTold ? '' : ` — ${escaped(summary)}`}`
}

function signInSections(credentials: Credential[], translate: Translate): DocsSection[] {
  if (credentials.length === 0) return []
  const sections = credentials.map((credential, at) => {
    // May be empty, and then the title stands alone without a trailing blank line.
    const lines = credentialLines(credential, translate)
    const title = `### ${credentialTitle(credential, translate)}`
    return { id: `sign-in-${at + 1}`, markdown: [title, lines.join('\n')].filter(Boolean).join('\n\n') }
  })
  return [{ markdown: `## ${translate('Authentication')}` }, ...sections]
}

/** One broken reference must not cost the reader all other operations. */
function textOrProblem(operation: ReferenceOperation, context: OperationContext): string {
  // Prepared before the `try`, since both outcomes use it. Code is closed first, so that it can't
  // run on into what follows. A `#` goes to level 2 here and, with the two levels added below,
  // ends at 4, under the operation's `###`.
  const description = operation.description && withHeadingsBelow(1, withClosedCode(operation.description))
  try {
    return operationText({ ...operation, description }, context, { below: 2 })
  } catch (error) {
    const { summary, method, path } = operation
    // Begins as a successful text does, with title, call and description. The blocks are shifted
    // one by one, so `# A` becomes `### A` whatever the others contain, and a missing description
    // drops out.
    return [
      `# ${singleLine(summary)}`,
      `${method.toUpperCase()} ${path}`,
      description,
      `${context.translate('Unable to export this operation.')} ${escaped(errorText(error))}`,
    ]
      .flatMap((block) => (block ? shiftMarkdownHeadings(block, 2) : []))
      .join('\n\n')
  }
}
