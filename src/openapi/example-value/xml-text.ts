/*
 * Turns a value into indented XML by walking the value and its schema side by side. The walk
 * starts with a root place and calls itself for items and members, handing down the indent, a
 * fallback name and the namespaces in force. At each step the xml keyword is gathered from the
 * schema and the schemas it is composed of, then read into a name, a kind and namespaces.
 */
import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { fragmentKeys } from '../json-pointer'
import type { ReadReference } from '../references/resolve-reference'

/** Schemas that a schema is composed of, one within the other. */
const deepest = 8

export const isXmlMedia = (mediaType: string): boolean => /[/+]xml\b/i.test(mediaType)

/** A value as XML, with the elements, attributes and namespaces that its schema names. */
export function xmlText(value: unknown, schema: unknown, read: ReadReference): string {
  const schemaAt = (written: unknown): JsonObject => recordOf(read(written))

  /** What a schema says by itself, or by those that it is composed of. */
  function said(schema: JsonObject, keyword: string, depth = 0): JsonObject {
    // A schema that is composed of itself would never come to an end without this stop.
    if (depth > deepest) return {}
    // In Object.assign the later source wins. Turned round, the first part of allOf beats the
    // parts after it, and the schema's own keyword beats them all.
    const parts = [schema.allOf, schema.oneOf, schema.anyOf].flatMap(listOf).toReversed()
    return Object.assign(
      {},
      ...parts.map((part) => said(schemaAt(part), keyword, depth + 1)),
      schema[keyword],
    )
  }

  interface Place {
    /** For what has no name of its own. */
    usualName: string
    indent: string
    /** Namespaces that hold here, by their prefixes. */
    spaces: JsonObject
    isRoot?: boolean
  }

  function elements(content: unknown, written: unknown, place: Place): string {
    const { usualName, indent, isRoot } = place
    const schema = schemaAt(written)
    const notation = notationOf(said(schema, 'xml'), usualName)
    const { name, kind } = notation
    // These kinds have no element and no indent, only content for the parent to put in line. A
    // "]]>" within a section is split over two sections.
    if (kind === 'text' || kind === 'cdata')
      return kind === 'text'
        ? escaped(content)
        : `<![CDATA[${textOf(content).replaceAll(']]>', ']]]]><![CDATA[>')}]]>`
    const isList = Array.isArray(content)
    // A plain list has no element of its own: its items stand side by side at the list's indent. A
    // list at the root is wrapped all the same, as XML needs a single root element.
    const isWrapped = !isList || isRoot || kind === 'element'
    const spaces = { ...place.spaces, ...notation.spaces }
    const inner: Omit<Place, 'usualName'> = { indent: isWrapped ? `${indent}  ` : indent, spaces }
    // A prefix that already leads to the same namespace further out isn't declared again, so a
    // title with the prefix of its book has no xmlns.
    const added = new Map(
      Object.entries(notation.spaces).filter(([prefix, space]) => place.spaces[prefix] !== space),
    )
    const attributes = [...added].map(
      ([prefix, space]) => `xmlns${prefix && ':'}${prefix}="${escaped(space)}"`,
    )
    const children: string[] = []
    if (isList) {
      const itemName = isRoot ? (componentOf(schema.items) ?? 'item') : isWrapped ? name : usualName
      for (const item of content)
        children.push(elements(item, schema.items, { ...inner, usualName: itemName }))
      if (!isWrapped) return children.join('\n')
    } else if (isRecord(content)) {
      const properties = said(schema, 'properties')
      for (const [key, member] of Object.entries(content)) {
        // Attributes belong in the head of this element, so they are read here and not by a call
        // for the member.
        const described = notationOf(said(schemaAt(properties[key]), 'xml'), key)
        if (described.kind !== 'attribute') {
          children.push(elements(member, properties[key], { ...inner, usualName: key }))
          continue
        }
        for (const [prefix, space] of Object.entries(described.spaces))
          if (spaces[prefix] !== space) attributes.push(`xmlns:${prefix}="${escaped(space)}"`)
        attributes.push(`${described.name}="${escaped(member)}"`)
      }
    } else if (content !== null) children.push(escaped(content))

    const head = [name, ...attributes].join(' ')
    // Empty text and empty plain lists leave empty strings. With nothing else inside, the element
    // closes itself.
    const body = children.filter(Boolean)
    if (body.length === 0) return `${indent}<${head}/>`
    // Only children that are elements get lines of their own. Around text or a section, line
    // breaks would become part of the content.
    const isInLine = !body.some((child) => /^\s*<(?!!\[)/.test(child))
    return isInLine
      ? `${indent}<${head}>${body.join('')}</${name}>`
      : `${indent}<${head}>\n${body.join('\n')}\n${indent}</${name}>`
  }

  const root = { usualName: componentOf(schema) ?? 'root', indent: '', spaces: {}, isRoot: true }
  return `<?xml version="1.0" encoding="UTF-8"?>\n${elements(value, schema, root)}`
}

/** Version 3.2 says with one word what took two flags before. */
function notationOf(
  { name, prefix, namespace, nodeType, attribute, wrapped }: JsonObject,
  usualName: string,
) {
  // A name that starts with neither a letter nor an underscore gets an underscore in front, and
  // other unfit signs become one: "2nd item" is written "_2nd_item".
  const plain = (textOf(name) || usualName).replace(/^(?![\p{L}_])|[^\p{L}\p{N}_.-]/gu, '_')
  const before = textOf(prefix)
  return {
    name: before ? `${before}:${plain}` : plain,
    kind: textOf(nodeType) || (attribute === true ? 'attribute' : wrapped === true ? 'element' : undefined),
    spaces: (namespace ? { [before]: textOf(namespace) } : {}) as JsonObject,
  }
}

/** The name of the schema that a reference leads to. */
const componentOf = (schema: unknown): string | undefined =>
  isRecord(schema) && typeof schema.$ref === 'string' ? fragmentKeys(schema.$ref).at(-1) : undefined

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/**
 * Objects are written as JSON, while null and undefined give empty text.
 */
const escaped = (value: unknown): string => {
  const text = typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
  return text.replace(/[&<>"]/g, (sign) => entities[sign]!)
}
