import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import type { OpenApiDocument } from '../../../openapi/document'
import { pointerKeys, pointerTo } from '../../../openapi/json-pointer'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { operationServers } from '../../../openapi/operations-of'
import { schemaHome } from '../../../openapi/schema-home'
import { lineFinder } from '../../../openapi/text/line-finder'
import { validateOpenApiDocument } from '../../../openapi/validate/validate-document'
import { findOperation, type LocatedOperation, operationsOf } from '../operations'
import { referencesOf } from '../references-of'
import { refParameter, type Tool } from '../tool'

const mostIssues = 100

function counted(names: string[]): Record<string, number> {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  return Object.fromEntries(counts)
}

const tagsOf = ({ operation }: LocatedOperation): string[] => listOf(operation.tags).map(textOf)

const securitySchemes = (document: OpenApiDocument): unknown =>
  document.components?.securitySchemes ?? document.securityDefinitions ?? {}

const schemas = (document: OpenApiDocument): JsonObject => {
  const found = document.components?.schemas ?? document.definitions
  return isRecord(found) ? found : {}
}

export const specTools: Tool[] = [
  {
    name: 'spec_overview',
    description: "Read the API's version, servers, tags, protocols and security schemes. A good first call.",
    parameters: {},
    effect: 'reads',
    async run(_, { specification }) {
      const document = await specification.document()
      const operations = operationsOf(document)
      return {
        file: specification.path,
        openapi: document.openapi ?? document.swagger,
        info: document.info,
        servers: document.servers ?? [],
        operations: operations.length,
        tags: counted(operations.flatMap(tagsOf)),
        protocols: counted(operations.map(({ operation }) => operationProtocol(operation))),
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
    },
    effect: 'reads',
    async run({ method, tag, protocol, query = '', limit = 100 }, { specification }) {
      const words = String(query).toLowerCase().split(/\s+/)
      const found = operationsOf(await specification.document()).filter((each) => {
        const { summary, description, operationId } = each.operation
        const text = [each.ref, ...[summary, description, operationId].map(textOf)].join('\n').toLowerCase()
        return (
          (method === undefined || each.method === String(method).toLowerCase()) &&
          (tag === undefined || tagsOf(each).includes(String(tag))) &&
          (protocol === undefined || operationProtocol(each.operation) === protocol) &&
          words.every((word) => text.includes(word))
        )
      })
      const operations = found.slice(0, limit as number).map(({ ref, operation }) => {
        const { operationId, summary, tags, deprecated } = operation
        return { ref, operationId, summary, tags, deprecated }
      })
      return { total: found.length, operations }
    },
  },
  {
    name: 'get_operation',
    description:
      "Inspect an operation's parameters, request body, responses and authentication. What it refers to stands beside it.",
    parameters: { ref: refParameter },
    required: ['ref'],
    effect: 'reads',
    async run({ ref }, { specification }) {
      const document = await specification.document()
      const found = findOperation(document, ref)
      const { operation } = found
      return {
        ref,
        servers: operationServers(document, found),
        operation: { security: document.security, ...operation },
        ...referencesOf(operation, document),
      }
    },
  },
  {
    name: 'get_schema',
    description: 'Read a reusable schema of the document. What it refers to stands beside it.',
    parameters: { name: { type: 'string', description: 'The name among the component schemas.' } },
    required: ['name'],
    effect: 'reads',
    async run({ name }, { specification }) {
      const document = await specification.document()
      const known = schemas(document)
      if (Object.hasOwn(known, String(name))) {
        const $ref = `#${pointerTo([...schemaHome(document), String(name)])}`
        return { ref: $ref, ...referencesOf({ $ref }, document) }
      }
      const wanted = String(name).toLowerCase()
      const similar = Object.keys(known).filter((each) => each.toLowerCase().includes(wanted))
      const hint = similar.length > 0 ? ` Similar: ${similar.slice(0, 10).join(', ')}.` : ''
      throw new Error(`There is no schema "${name}".${hint}`)
    },
  },
  {
    name: 'validate_spec',
    description: 'Read the document from disk again and locate what is wrong in it, by line.',
    parameters: {},
    effect: 'reads',
    async run(_, { specification }) {
      const text = await specification.text()
      const { valid, version, errors } = await validateOpenApiDocument(text)
      const lineOf = lineFinder(text)
      const issues = errors.slice(0, mostIssues).map(({ message, path }) => {
        const keys = typeof path === 'string' ? pointerKeys(path) : path
        return keys ? { line: lineOf(keys), path: keys.join(' > '), message } : { message }
      })
      return { valid, version, total: errors.length, issues }
    },
  },
  {
    name: 'get_auth_requirements',
    description: "Inspect the API's security schemes, and what one operation asks for.",
    parameters: { ref: refParameter },
    effect: 'reads',
    async run({ ref }, { specification }) {
      const document = await specification.document()
      const own = ref === undefined ? undefined : findOperation(document, ref).operation.security
      const requirements = listOf(own ?? document.security)
      return {
        ...(ref !== undefined && { ref }),
        anyOf: requirements,
        isOptional:
          requirements.length === 0 || requirements.some((each) => Object.keys(recordOf(each)).length === 0),
        securitySchemes: securitySchemes(document),
      }
    },
  },
]
