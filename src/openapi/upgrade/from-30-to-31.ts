import { isRecord, type JsonObject } from '../../base/record'
import { PROTOCOLS } from '../operation-protocol'
import type { ReferenceContext } from '../references/context'
import { withValidNames } from './component-names'
import { mapObjects } from './map-objects'
import { upgradeSchema } from './schema-30-to-31'

export function upgradeFrom30To31(document: JsonObject): JsonObject {
  if (typeof document.openapi !== 'string' || !document.openapi.startsWith('3.0')) return document
  const { 'x-webhooks': webhooks, ...standard } = document
  const source = isRecord(webhooks) ? { ...standard, webhooks } : document
  return { ...mapObjects(withValidNames(source), upgradeObject), openapi: '3.1.1' }
}

function upgradeObject(node: JsonObject, context: ReferenceContext, path: readonly string[]): JsonObject {
  if (context === 'schema') return upgradeSchema(node, path)
  if (context === 'link') return upgradeLink(node)
  if (context === 'example' && 'value' in node && 'externalValue' in node) {
    const { externalValue, ...rest } = node
    return { ...rest, 'x-externalValue': externalValue }
  }
  if (context !== 'object') return node
  // A parameter, header or media type: nothing else of these has an example.
  const { example, ...rest } = node
  const upgraded = 'example' in node ? { ...rest, examples: { default: { value: example } } } : node
  return withProtocolSchemas(withoutIdleMembers(upgraded, path))
}

/** 3.0 takes members in places where they do nothing. Later versions refuse them there, or give them a meaning. */
function withoutIdleMembers(node: JsonObject, path: readonly string[]): JsonObject {
  const isInQuery = path.at(-2) !== 'headers' && (node.in ?? 'query') === 'query'
  const idle = [
    ...(isInQuery ? [] : ['allowEmptyValue', 'allowReserved']),
    // The values of a server's variable.
    ...(Array.isArray(node.enum) && node.enum.length === 0 ? ['enum'] : []),
  ].filter((name) => name in node)
  if (idle.length === 0) return node
  return Object.fromEntries(Object.entries(node).filter(([name]) => !idle.includes(name)))
}

/** A link without a target says at least something about the document. */
function upgradeLink(link: JsonObject): JsonObject {
  const target = ['$ref', 'operationId', 'operationRef'].some((name) => name in link)
  const upgraded = target ? link : { operationRef: '#', ...link }
  return isRecord(link.parameters) ? { ...upgraded, parameters: textsOf(link.parameters) } : upgraded
}

/** Where a constant for a link's parameter was a number, it is a text now. */
const textsOf = (parameters: JsonObject): JsonObject =>
  Object.fromEntries(
    Object.entries(parameters).map(([name, value]) => [
      name,
      typeof value === 'string' ? value : JSON.stringify(value),
    ]),
  )

const protocolSettings = PROTOCOLS.map((protocol) => `x-${protocol}`)

/** The settings that we keep for other protocols in an operation's extensions describe their messages by schemas. */
function withProtocolSchemas(operation: JsonObject): JsonObject {
  const present = protocolSettings.filter((key) => isRecord(operation[key]))
  if (present.length === 0) return operation
  return { ...operation, ...Object.fromEntries(present.map((key) => [key, upgradeSettings(operation[key])])) }
}

function upgradeSettings(settings: unknown): unknown {
  if (!isRecord(settings)) return settings
  const members = Object.entries(settings).map(([key, member]) => {
    if (key === 'messages' && Array.isArray(member)) return [key, member.map(upgradeSettings)]
    const isSchema = key.endsWith('Schema') && isRecord(member)
    return [key, isSchema ? mapObjects(member, upgradeObject, 'schema') : member]
  })
  return Object.fromEntries(members)
}
