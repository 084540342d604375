/*
 * Makes a node for each schema under the document's components, leaving out hidden ones unless
 * they are asked for.
 */
import type { JsonObject } from '../../base/record'
import { ownMember } from '../document'
import type { NavigationNode } from './node'
import { encodePointer, isHidden, readOrder, readRecords } from './read-members'

/**
 * Each node comes with its schema, from which the documentation tree reads the description; the
 * navigator keeps just the node.
 */
export const schemaNodes = (document: JsonObject, showInternal: boolean): [NavigationNode, JsonObject][] =>
  readRecords(ownMember(document.components, 'schemas'))
    .filter(([, schema]) => showInternal || !isHidden(schema))
    .map(([name, schema]) => [
      {
        id: `schema:${name}`,
        name,
        order: readOrder(schema),
        metadata: { pointer: encodePointer('components', 'schemas', name), source: 'tag', kind: 'schema' },
      },
      schema,
    ])
