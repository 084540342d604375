import { errorText } from '../../../base/error-text'
import { isRecord } from '../../../base/record'
import type { OpenApiDocument } from '../../../openapi/document'
import { detectVersion } from '../../../openapi/version'
import { type ApiReference, loadApiReference } from '../load-api-reference'
import type { ReferenceOperation } from '../operations'
import { singleLine } from './markdown-text'
import { buildOperationMarkdown, type OperationMarkdownOptions } from './operation-markdown'

/** What an exported document says in its own words. */
export interface DocsExportLabels {
  /** Of these texts, as HTML names it. */
  language: string
  operationMessages: OperationMarkdownOptions['messages']
  version: string
  baseUrl: string
  tableOfContents: string
  noOperations: string
  /** "{brand}" stands for the program's name. */
  generatedBy: string
  selfHostLabel: string
  selfHostTitle: string
}

export interface DocsSection {
  markdown: string
  /** Names what the table of contents leads to. */
  id?: string
}

export interface DocsMarkdown {
  title: string
  markdown: string
  operationCount: number
  /** What the Markdown is made of, one after the other. */
  sections: DocsSection[]
}

/**
 * A whole document for people to read.
 *
 * @param options.isLinked the table of contents leads to the sections by their ids
 */
export async function buildDocsMarkdown(
  input: unknown,
  labels: DocsExportLabels,
  { isLinked = false } = {},
): Promise<DocsMarkdown> {
  const reference = await loadAsShown(input)
  const { document, operations, navigationGroups } = reference
  const title = textIn(document.info?.title) ?? 'API Documentation'
  const contents: string[] = []
  const details: DocsSection[] = []
  /** Adds a section, and an entry that leads to it. */
  const enter = (id: string, markdown: string, entry: (link: (text: string) => string) => string) => {
    contents.push(entry((text) => (isLinked ? `[${text}](#${id})` : text)))
    details.push({ id, markdown })
  }
  for (const [at, { label, description, operations }] of navigationGroups.entries()) {
    const name = escaped(label)
    enter(`group-${at + 1}`, `## ${name}`, (link) => `- ${link(`**${name}**`)} (${operations.length})`)
    if (description) details.push({ markdown: withoutTags(description) })
    for (const [place, operation] of operations.entries()) {
      const markdown = shiftMarkdownHeadings(operationText(document, operation, labels), 2).trimEnd()
      enter(`operation-${at + 1}-${place + 1}`, markdown, (link) => `  - ${link(contentsEntry(operation))}`)
    }
  }
  const contentsLines = operations.length > 0 ? contents : [labels.noOperations]
  const sections = [
    ...openingBlocks(document, title, labels).map((markdown) => ({ markdown })),
    { markdown: [`## ${labels.tableOfContents}`, ...contentsLines].join('\n') },
    ...details,
  ]
  const markdown = `${sections.map((section) => section.markdown).join('\n\n')}\n`
  return { title, markdown, operationCount: operations.length, sections }
}

function openingBlocks(
  { info, servers }: OpenApiDocument,
  title: string,
  labels: DocsExportLabels,
): string[] {
  const version = textIn(info?.version)
  const description = textIn(info?.description)
  const serverLines = (Array.isArray(servers) ? servers : []).flatMap(serverLine)
  return [
    `# ${escaped(title)}`,
    ...(version ? [`**${labels.version}:** ${escaped(version)}`] : []),
    ...(description ? [withoutTags(description)] : []),
    ...(serverLines.length > 0 ? [`## ${labels.baseUrl}`, serverLines.join('\n')] : []),
  ]
}

/** A document in progress is exported as the viewer shows it, although it may not be valid yet. */
async function loadAsShown(input: unknown): Promise<ApiReference & { document: OpenApiDocument }> {
  let reference = await loadApiReference(input)
  if (reference.error && detectVersion(input)?.startsWith('3.')) {
    reference = await loadApiReference(input, { autoUpgrade: false })
  }
  const { document, error } = reference
  if (!document) throw error ?? new Error('The input is not a valid OpenAPI document.')
  return { ...reference, document }
}

const textIn = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined

const oneLine = (text: string) => text.replace(/[\r\n]+/g, ' ')

/** Text that means nothing to Markdown. */
const escaped = (text: string) => oneLine(text).replace(/[\\`*_[\]{}()#+|<>]/g, '\\$&')

function codeSpan(text: string): string {
  const longest = Math.max(0, ...Array.from(text.matchAll(/`+/g), ([run]) => run.length))
  const fence = '`'.repeat(longest + 1)
  return `${fence} ${oneLine(text)} ${fence}`
}

function serverLine(server: unknown): string[] {
  const url = isRecord(server) && textIn(server.url)
  if (!url) return []
  const description = textIn(server.description)
  return [`- ${codeSpan(url)}${description ? ` — ${escaped(description)}` : ''}`]
}

function contentsEntry({ method, path, summary }: ReferenceOperation): string {
  const about = summary && summary !== path ? ` — ${escaped(summary)}` : ''
  return `\`${method.toUpperCase()}\` ${codeSpan(path)}${about}`
}

/** One broken reference must not cost the reader all other operations. */
function operationText(
  document: OpenApiDocument,
  operation: ReferenceOperation,
  { operationMessages: messages = {} }: DocsExportLabels,
): string {
  try {
    return buildOperationMarkdown(document, operation, undefined, { messages })
  } catch (error) {
    const { summary, method, path, description } = operation
    const failure = messages['Unable to export this operation.'] ?? 'Unable to export this operation.'
    return [
      `# ${singleLine(summary)}`,
      `${method.toUpperCase()} ${path}`,
      description,
      `${failure} ${escaped(errorText(error))}`,
    ]
      .filter(Boolean)
      .join('\n\n')
  }
}

/** Code, which may hold what looks like a tag, or else the beginning of a tag. An address in angle brackets is none. */
const codeOrTag =
  /^ {0,3}(`{3,}|~{3,}).*(?:\n(?! {0,3}\1).*)*(?:\n.*)?|^(?: {4}|\t).*|(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\2(?!`)|<(?=[a-z/!?])(?![a-z][a-z\d+.-]*:|[^\s<>@]+@)/gim

/** Shows the HTML tags of a text as the text that they are. */
const withoutTags = (markdown: string) =>
  markdown.replace(codeOrTag, (found) => (found === '<' ? '&lt;' : found))

/** Moves the headings down by that many levels; what looks like one in a fenced block is code. */
export function shiftMarkdownHeadings(text: string, levels: number): string {
  if (!Number.isInteger(levels) || levels <= 0) return text
  let fence: string | undefined
  return text
    .split('\n')
    .map((line) => {
      const mark = /^\s{0,3}(`{3}|~{3})/.exec(line)?.[1]
      if (mark && (!fence || mark === fence)) fence = fence ? undefined : mark
      else if (!fence)
        return line.replace(/^#{1,6}(?=\s)/, (marks) => '#'.repeat(Math.min(6, marks.length + levels)))
      return line
    })
    .join('\n')
}
