import { findNodeAtLocation, type Node } from 'jsonc-parser'
import { type JsonObject, recordOf } from '../../../base/record'
import { fragmentTo } from '../../../openapi/json-pointer'
import type { DocumentPath } from '../document-path'
import { JsonDocumentModel, objectKeys } from '../json-document-model'
import { propertyValueSchemas } from '../schema/members'
import { YamlLineModel } from '../yaml/line-model'
import { unquotedKey } from '../yaml/line-rules'

/** What no schema knows: names that the document gives itself, and those that everybody uses. */

type Notation = 'json' | 'yaml'

/** Components by the member that refers to them; anything else refers to a schema. */
const kinds: Record<string, string> = {
  parameters: 'parameters',
  responses: 'responses',
  requestBody: 'requestBodies',
  headers: 'headers',
  examples: 'examples',
  links: 'links',
  callbacks: 'callbacks',
}

const formats: Record<string, string[]> = {
  integer: ['int32', 'int64'],
  number: ['float', 'double'],
  string: `date date-time time duration email hostname ipv4 ipv6 uri uri-reference uuid byte binary password
  regex`.split(/\s+/),
}

const statusCodes =
  '200 201 202 204 301 302 304 400 401 403 404 405 409 410 415 422 429 500 502 503 default'.split(' ')

const mediaTypes = [
  'application/json',
  'application/problem+json',
  'application/xml',
  'application/x-www-form-urlencoded',
  'application/octet-stream',
  'multipart/form-data',
  'text/event-stream',
  'text/plain',
  'image/png',
]

const isOpenApi = ({ properties }: JsonObject) =>
  ['openapi', 'swagger'].some((key) => key in recordOf(properties))

/** Marks words to which the writer may add a new one, a tag say: what is typed is complete then. */
export const mayBeNew = 'x-may-be-new'

/** The keys whose values are such words: a space behind them is enough to open the list. */
export const valuesInWords: ReadonlySet<string> = new Set(['$ref', 'format', 'scheme'])

/** What the value of a key, or an item, may well be; undefined where only the schema has something to say. */
export function valueWords(
  text: string,
  notation: Notation,
  holder: DocumentPath,
  key: string | number,
  typed: string,
  root: JsonObject,
): JsonObject | undefined {
  const document = contentOf(text, notation)
  const choice = (words: string[], more?: JsonObject) =>
    words.length > 0 ? { type: 'string', enum: words, ...more } : undefined
  if (key === '$ref') return choice(referencesAt(document, holder))
  if (!isOpenApi(root)) return undefined
  const name = holder.at(-1)
  if (typeof key === 'number') {
    const listed = document.textsAt(holder)
    const isFree = (word: string) => word === typed || !listed.includes(word)
    if (name === 'tags' && holder.length > 1)
      return choice(tagsOf(document, typed).filter(isFree), { [mayBeNew]: true })
    if (name === 'required')
      return choice(document.keysAt([...holder.slice(0, -1), 'properties']).filter(isFree))
  }
  if (key === 'format') return choice(formats[document.textAt([...holder, 'type']) ?? 'string'] ?? [])
  if (key === 'scheme' && holder.at(-2) === 'securitySchemes') return choice(['bearer', 'basic', 'digest'])
  return undefined
}

/** Describes the keys that an object of this place is likely to get. */
export function keyWords(
  text: string,
  notation: Notation,
  holder: DocumentPath,
  schemas: JsonObject[],
  root: JsonObject,
): JsonObject[] {
  if (!isOpenApi(root)) return []
  const [above, name] = [holder.at(-2), holder.at(-1)]
  // One alternative is often that nothing is said.
  const declared = (key: string) =>
    propertyValueSchemas(schemas, key, root).find((schema) => Object.keys(schema).length > 0) ?? {}
  const named = (names: string[], schema?: JsonObject) => [
    { type: 'object', properties: Object.fromEntries(names.map((key) => [key, schema ?? declared(key)])) },
  ]
  if (name === 'responses' && above !== 'components') return named(statusCodes)
  if (name === 'content') return named(mediaTypes)
  if (above === 'security' && typeof name === 'number') {
    const document = contentOf(text, notation)
    const places = [['components', 'securitySchemes'], ['securityDefinitions']]
    return named(
      places.flatMap((place) => document.keysAt(place)),
      { default: [] },
    )
  }
  return []
}

function referencesAt(document: Content, holder: DocumentPath): string[] {
  const kind = kinds[String(holder.at(-2))] ?? kinds[String(holder.at(-1))] ?? 'schemas'
  // OpenAPI 2.0 keeps its components at the root.
  const places = [['components', kind], [kind === 'schemas' ? 'definitions' : kind]]
  return places.flatMap((place) => document.keysAt(place).map((name) => `#${fragmentTo([...place, name])}`))
}

/** Those that the document describes, and those that its operations have. */
function tagsOf(document: Content, typed: string): string[] {
  const used = document.operationTags().filter((tag) => tag !== typed)
  return [...new Set([...document.membersAt(['tags'], 'name'), ...used])]
}

/** A half typed document, as far as it can be read. */
interface Content {
  keysAt(path: DocumentPath): string[]
  /** What the items of a list have there. */
  membersAt(path: DocumentPath, member: string): string[]
  textAt(path: DocumentPath): string | undefined
  /** The items of a list of texts. */
  textsAt(path: DocumentPath): string[]
  operationTags(): string[]
}

const contentOf = (text: string, notation: Notation): Content =>
  notation === 'json' ? jsonContent(JsonDocumentModel.of(text)) : yamlContent(YamlLineModel.of(text))

const isText = (value: unknown) => typeof value === 'string'

function jsonContent(model: JsonDocumentModel): Content {
  const textsIn = (node: Node | undefined): string[] =>
    node?.type === 'array' ? (node.children ?? []).map(({ value }) => value).filter(isText) : []
  const members = (node: Node | undefined): Node[] =>
    node?.type === 'object' ? (node.children ?? []).flatMap(({ children }) => children?.[1] ?? []) : []
  const content: Content = {
    keysAt: (path) => objectKeys(model.findNode(path)),
    membersAt: (path, member) =>
      (model.findNode(path)?.children ?? [])
        .map((item) => findNodeAtLocation(item, [member])?.value)
        .filter(isText),
    textAt: (path) => model.findNode(path)?.value,
    textsAt: (path) => textsIn(model.findNode(path)),
    operationTags: () =>
      members(model.findNode(['paths']))
        .flatMap(members)
        .filter(({ type }) => type === 'object')
        .flatMap((operation) => textsIn(findNodeAtLocation(operation, ['tags']))),
  }
  return content
}

function yamlContent({ nodes, lines }: YamlLineModel): Content {
  const isAt = (path: DocumentPath, place: DocumentPath) => place.every((key, index) => path[index] === key)
  const bare = (value = '') => unquotedKey(value)
  /** Of a list in brackets on its line. */
  const inBrackets = (value = '') =>
    value.startsWith('[')
      ? value
          .replace(/^\[|\]$/g, '')
          .split(',')
          .map(bare)
          .filter(Boolean)
      : []
  /** Of objects in braces on their line. */
  const inBraces = (line: string, member: string) =>
    [...line.matchAll(/[{,]\s*(\w+):\s*([^,}]+)/g)]
      .filter(([, key]) => key === member)
      .map(([, , value]) => bare(value))
  const textsWhere = (isWanted: (list: DocumentPath) => boolean) => [
    ...nodes.filter(({ path }) => isWanted(path)).flatMap(({ value }) => inBrackets(value)),
    ...lines
      .filter(({ isSequence, key, value, parentPath }) => isSequence && !key && value && isWanted(parentPath))
      .map(({ value }) => bare(value)),
  ]
  return {
    keysAt: (place) =>
      nodes.filter(({ path }) => path.length === place.length + 1 && isAt(path, place)).map(({ key }) => key),
    membersAt: (place, member) => [
      ...nodes
        .filter(({ path, key }) => key === member && path.length === place.length + 2 && isAt(path, place))
        .map(({ value }) => bare(value)),
      ...lines
        .filter(({ path }) => path.length <= place.length + 1 && isAt(path, place))
        .flatMap(({ text }) => inBraces(text, member)),
    ],
    textAt(place) {
      const node = nodes.find(({ path }) => path.length === place.length && isAt(path, place))
      return node && bare(node.value)
    },
    textsAt: (place) => textsWhere((path) => path.length === place.length && isAt(path, place)),
    operationTags: () => textsWhere((path) => path.length === 4 && path[0] === 'paths' && path[3] === 'tags'),
  }
}
