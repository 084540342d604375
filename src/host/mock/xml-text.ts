import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { fragmentKeys } from '../../openapi/json-pointer'
import type { ReadReference } from '../../openapi/references/resolve-reference'

/** Bases that a schema builds on, one above the other. */
const deepest = 8

/** A value as XML, with the elements and attributes that its schema names. */
export function xmlText(value: unknown, schema: unknown, read: ReadReference): string {
  const schemaAt = (written: unknown): JsonObject => recordOf(read(written))

  function propertiesOf({ allOf, properties }: JsonObject, depth = 0): JsonObject {
    const bases = Array.isArray(allOf) && depth < deepest ? allOf : []
    return Object.assign({}, ...bases.map((base) => propertiesOf(schemaAt(base), depth + 1)), properties)
  }

  /** @param usualName for what has no name of its own */
  function elements(content: unknown, written: unknown, usualName: string, isRoot = false): string {
    const described = schemaAt(written)
    const { name, isElement } = notationOf(described, usualName)
    if (Array.isArray(content)) {
      const isWrapped = isRoot || isElement
      const itemName = isRoot ? (componentOf(described.items) ?? 'item') : isWrapped ? name : usualName
      const items = content.map((item) => elements(item, described.items, itemName)).join('')
      return isWrapped ? `<${name}>${items}</${name}>` : items
    }
    if (!isRecord(content)) return `<${name}>${escaped(content)}</${name}>`
    const properties = propertiesOf(described)
    let attributes = ''
    let inner = ''
    for (const [key, member] of Object.entries(content)) {
      const notation = notationOf(schemaAt(properties[key]), key)
      if (notation.isAttribute) attributes += ` ${notation.name}="${escaped(member)}"`
      else inner += elements(member, properties[key], key)
    }
    return `<${name}${attributes}>${inner}</${name}>`
  }

  return `<?xml version="1.0" encoding="UTF-8"?>\n${elements(value, schema, componentOf(schema) ?? 'root', true)}`
}

/** Version 3.2 says with one word what took two flags before. */
function notationOf({ xml }: JsonObject, usualName: string) {
  const { name, nodeType, attribute, wrapped } = recordOf(xml)
  return {
    name: (typeof name === 'string' && name ? name : usualName).replace(
      /^(?![\p{L}_])|[^\p{L}\p{N}_.-]/gu,
      '_',
    ),
    isAttribute: nodeType === 'attribute' || attribute === true,
    isElement: nodeType === 'element' || wrapped === true,
  }
}

/** The name of the schema that a reference leads to. */
const componentOf = (schema: unknown): string | undefined =>
  isRecord(schema) && typeof schema.$ref === 'string' ? fragmentKeys(schema.$ref).at(-1) : undefined

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

const escaped = (value: unknown): string => String(value ?? '').replace(/[&<>"]/g, (sign) => entities[sign]!)
