/*
 * Answers questions about an OpenAPI document for an agent: what is in it, one operation, one
 * schema, its faults and its sign-in. Each tool takes the document from the `specification` it is
 * handed and keeps no state between calls. Long lists go through `pageOf`, while long values go
 * through `partWithin` or `pagedPart`, which put a reference where something was cut. Such a
 * reference can be handed to `get_schema`, so the tools lead from one to the next. What an answer
 * refers to is added last, in the room the answer itself has left.
 */
import { clippedLine } from '../../../base/clipped'
import { type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import type { OpenApiDocument, Parameter } from '../../../openapi/document'
import { fragmentTo, valueAt } from '../../../openapi/json-pointer'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { operationKeys } from '../../../openapi/reading/operations'
import { filesKey } from '../../../openapi/reading/other-files'
import { type KnownServer, serversOf } from '../../../openapi/reading/servers'
import { isOpen, signInWays } from '../../../openapi/reading/sign-in'
import { localKeys } from '../../../openapi/references/local-reference'
import { schemaHome } from '../../../openapi/schema-home'
import { lineFinder } from '../../../openapi/text/line-finder'
import { thoroughCheck } from '../../../openapi/validate/thorough-check'
import { fromParameter, longestAnswer, pageOf, sizeOf } from '../answer-size'
import { findOperation, type LocatedOperation, operationsOf } from '../operations'
import { referencesOf } from '../references-of'
import { securityKeys } from '../security-schemes'
import { refParameter, type Tool } from '../tool'
import { type Part, pagedPart, partsWithin, partWithin } from '../within-room'

/**
 * At most this many issues stand in one answer; the rest are reached with `from`.
 */
const mostIssues = 100

/**
 * A Map, since tags are free text: in a plain object a tag named "constructor" would find an
 * inherited value instead of no count.
 */
function counted(names: string[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  return counts
}

/** The most used ones: a document may have thousands. */
const mostCounted = (names: string[]): Record<string, number> =>
  Object.fromEntries([...counted(names)].sort((one, other) => other[1] - one[1]).slice(0, 200))

const tagsOf = ({ operation }: LocatedOperation): string[] => listOf(operation.tags).map(textOf)

const schemas = (document: OpenApiDocument): JsonObject => recordOf(valueAt(document, schemaHome(document)))

/**
 * The same keys find the schemes and name them to `partWithin`, so a scheme that is cut refers to
 * its real place in the document.
 */
const securitySchemes = (document: OpenApiDocument): unknown => {
  const keys = securityKeys(document)
  return partWithin(recordOf(valueAt(document, keys)), keys, partRoom)
}

/** An operation, a schema: what somebody has asked for. */
const wholeRoom = 15_000
/** A smaller part of an answer. */
const partRoom = 5_000
/** For what it refers to, and for the names of what has no room there. */
const roomBeside = (shown: unknown): number => longestAnswer - sizeOf(shown) - partRoom

export const specTools: Tool[] = [
  {
    name: 'spec_overview',
    description: "Read the API's version, servers, tags, protocols and security schemes. A good first call.",
    parameters: {},
    effect: 'reads',
    // Lists and long values are counted or cut here, so the answer stays short however large the
    // document is. `openapi` falls back to the `swagger` field, which holds the version in
    // documents of version 2.
    async run(_, { specification }) {
      const document = await specification.document()
      const version = await specification.written()
      const operations = operationsOf(document)
      return {
        file: specification.path,
        openapi: version.openapi ?? version.swagger,
        info: partWithin(document.info, ['info'], partRoom),
        servers: partWithin(addressesOf(serversOf(document)), ['servers'], partRoom),
        operations: operations.length,
        tags: mostCounted(operations.flatMap(tagsOf)),
        protocols: mostCounted(operations.map(({ operation }) => operationProtocol(operation))),
        schemas: Object.keys(schemas(document)).length,
        securitySchemes: securitySchemes(document),
      }
    },
  },
  {
    name: 'list_operations',
    description: "Browse the API's operations, filtered by method, tag, protocol or keyword.",
    parameters: {
      method: { type: 'string', description: 'Only this HTTP method.' },
      tag: { type: 'string', description: 'Only operations with this tag.' },
      protocol: { type: 'string', description: 'Only this protocol, such as "http", "sse" or "websocket".' },
      query: {
        type: 'string',
        description: 'Words that the path, the summary, the id or the description holds.',
      },
      limit: { type: 'integer', minimum: 1, description: 'How many to list at most; 100 without it.' },
      from: fromParameter,
    },
    effect: 'reads',
    // The filters are joined by "and", and one that is not given lets everything through. Method
    // and words are compared in lower case, but tag and protocol must match exactly.
    async run({ method, tag, protocol, query = '', limit = 100, from }, { specification }) {
      // An empty query splits into one empty word, which each text includes, so it filters
      // nothing. "pets  post" becomes "pets" and "post", which may stand in any order.
      const words = String(query).toLowerCase().split(/\s+/)
      const found = operationsOf(await specification.document()).filter((each) => {
        const { summary, description, operationId } = each.operation
        // The ref begins with the method, so "post" finds operations by method too. Words hold no
        // white space, so the line breaks keep a word from matching across two fields.
        const text = [each.ref, ...[summary, description, operationId].map(textOf)].join('\n').toLowerCase()
        return (
          (method === undefined || each.method === String(method).toLowerCase()) &&
          (tag === undefined || tagsOf(each).includes(String(tag))) &&
          (protocol === undefined || operationProtocol(each.operation) === protocol) &&
          words.every((word) => text.includes(word))
        )
      })
      const listed = found.map(({ ref, operation }) => {
        const { operationId, summary, tags, deprecated } = operation
        return { ref, operationId, summary: clippedLine(summary, 300), tags, deprecated }
      })
      // Paging comes after filtering: `from` counts within what was found, so a caller has to
      // repeat the same filters to get the next page.
      const { items, ...page } = pageOf(listed, from, { most: Number(limit) })
      return { ...page, operations: items }
    },
  },
  {
    name: 'get_operation',
    description:
      'Inspect an operation\'s parameters, request body, responses and authentication. What it refers to stands beside it; a "$ref" to something that does not is for get_schema.',
    parameters: { ref: refParameter },
    required: ['ref'],
    effect: 'reads',
    // The parameters are taken out of the operation because they may stand in several places of
    // the document, and each needs the keys of its own place. The rest has one place and is cut as
    // a whole.
    async run({ ref }, { specification }) {
      const document = await specification.document()
      const found = findOperation(document, ref)
      const { parameters, ...operation } = found.operation
      // The security of the document is put in first, so that an operation with its own `security`
      // overwrites it in the spread below. An empty list there counts as its own too.
      const shown = {
        ref: found.ref,
        servers: partWithin(addressesOf(serversOf(document, found)), ['servers'], partRoom),
        operation: {
          security: document.security,
          ...(parameters && { parameters: shownParameters(document, found, parameters) }),
          ...recordOf(partWithin(operation, operationKeys(document, found), wholeRoom)),
        },
      }
      // References are gathered from the uncut parameters and operation, so those in parts that
      // were cut are found as well.
      return { ...shown, ...referencesOf([parameters, operation], document, roomBeside(shown)) }
    },
  },
  {
    name: 'get_schema',
    description:
      'Read a reusable schema of the document, or whatever else a reference in an answer names, what was left out for its length among them.',
    parameters: {
      name: {
        type: 'string',
        description:
          'The name of a component schema, or a reference such as "#/components/responses/NotFound".',
      },
      from: fromParameter,
    },
    required: ['name'],
    effect: 'reads',
    // A name is first tried as a reference into the document, and otherwise looked up among the
    // schemas: "Pet" leads to the place where this version of OpenAPI keeps them, with "Pet" as
    // the last key.
    async run({ name, from = 0 }, { specification }) {
      const document = await specification.document()
      const keys = localKeys(document, String(name)) ?? [...schemaHome(document), String(name)]
      const value = valueAt(document, keys)
      // Only undefined means that nothing is there: `false` is a valid schema in OpenAPI 3.1 and
      // has to be shown.
      if (value !== undefined) {
        // Only this page's value is searched for references below, so each page brings its own.
        const shown = { ref: `#${fragmentTo(keys)}`, ...pagedPart(value, keys, Number(from), wholeRoom) }
        return { ...shown, ...referencesOf(shown.value, document, roomBeside(shown)) }
      }
      // The lookup minds upper and lower case, the hint does not: asking for "pet" may suggest
      // "Pet" and "PetList". It names ten at most.
      const wanted = String(name).toLowerCase()
      const similar = Object.keys(schemas(document)).filter((each) => each.toLowerCase().includes(wanted))
      const hint = similar.length > 0 ? ` Similar: ${similar.slice(0, 10).join(', ')}.` : ''
      throw new Error(`There is no schema "${name}".${hint}`)
    },
  },
  {
    name: 'validate_spec',
    description: 'Read the document from disk again and locate what is wrong in it, by line.',
    parameters: { from: fromParameter },
    effect: 'reads',
    // `valid` depends on all issues found, not on those of this page, so a later or an empty page
    // can't make a faulty document look valid.
    async run({ from }, { specification }) {
      const text = await specification.text()
      // If the document can't be read as an object, its bare text is checked instead, so the agent
      // gets an answer with issues rather than a failed call.
      const document = await specification.written().catch(() => text)
      const { version, issues: found } = await thoroughCheck(document)
      const lineOf = lineFinder(text)
      const { items, ...page } = pageOf(found, from, { most: mostIssues })
      // A line is given only for keys that lead into this text. Those under `filesKey` are not
      // looked up in it and keep just their path; an issue without keys has only its message.
      const issues = items.map(({ message, keys }) =>
        keys
          ? { ...(keys[0] !== filesKey && { line: lineOf(keys) }), path: keys.join(' > '), message }
          : { message },
      )
      return { valid: found.length === 0, version, ...page, issues }
    },
  },
  {
    name: 'get_auth_requirements',
    description: "Inspect the API's security schemes, and what one operation asks for.",
    parameters: { ref: refParameter },
    effect: 'reads',
    async run({ ref }, { specification }) {
      const document = await specification.document()
      // Without a ref an empty operation is asked about. It has no `security` of its own, so what
      // holds for the whole document is shown.
      const ways = signInWays(document, ref === undefined ? { operation: {} } : findOperation(document, ref))
      return {
        ...(ref !== undefined && { ref }),
        anyOf: ways.map((way) => Object.fromEntries(way.map(({ name, scopes }) => [name, scopes]))),
        isOptional: isOpen(ways),
        securitySchemes: securitySchemes(document),
      }
    },
  },
]

/**
 * Declared after the tools that use it, which works because their `run` is called only once the
 * module has loaded. An empty description is left out.
 */
const addressesOf = (servers: readonly KnownServer[]): JsonObject[] =>
  servers.map(({ url, server: { description } }) => ({ url, ...(description && { description }) }))

/** Those of the path among them, so each stands somewhere else. */
function shownParameters(document: OpenApiDocument, found: LocatedOperation, parameters: Parameter[]) {
  // The order decides: a shared parameter is found under its reusable name before the lists of the
  // operation and the path are searched.
  const holders: string[][] = [
    document.swagger ? ['parameters'] : ['components', 'parameters'],
    [...operationKeys(document, found), 'parameters'],
    [...found.itemKeys, 'parameters'],
    ['paths', found.path, 'parameters'],
  ]
  const parts = parameters.map((value, index): Part => {
    // Places are found by identity, not by equal content, so `parameters` must hold the very
    // objects of the document; a copy would not be found. A holder that is missing becomes an
    // empty object and adds nothing. The second parameter of an operation gets that operation's
    // keys, then "parameters" and "1".
    const keys = holders.flatMap((holder) => {
      const place = Object.entries(Object(valueAt(document, holder))).find(([, each]) => each === value)
      return place ? [[...holder, place[0]]] : []
    })
    // The index serves as the name, since a path and a query parameter may both be called "id" and
    // one would replace the other. A parameter found nowhere refers to the operation's list.
    return { name: String(index), value, keys: keys[0] ?? holders[1]! }
  })
  // Parts are fitted by size but come back in their first order, so the parameters stay as they
  // were listed.
  return Object.values(partsWithin(parts, partRoom))
}
