/*
 * Finds the OpenAPI documents a program carries, in files or in comments, and brings them into one
 * form: operations, named schemas and sign-in schemes. Two tests pick candidates, one by file path
 * and one by source text. Pieces from comments are merged into one document object, which
 * readOwnDocument takes just as it takes the text of a file. There the document is upgraded step
 * by step before its operations are read, so the reading code deals with a single version.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { toScanBody, toScanResponses } from '../../codescan/model/media-lists'
import type { OpenApiDocument, Operation, RequestBody } from '../../openapi/document'
import { parseYaml } from '../../openapi/parse-spec'
import { listOperations } from '../../openapi/path-item'
import { dereference } from '../../openapi/references/resolve-reference'
import { upgradeFrom20To30 } from '../../openapi/upgrade/from-20-to-30'
import { upgradeFrom30To31 } from '../../openapi/upgrade/from-30-to-31'
import { upgradeFrom31To32 } from '../../openapi/upgrade/from-31-to-32'
import { isTestFile } from '../test-files'

// Many programs carry an OpenAPI document of their own, written by hand or from their comments.

const described =
  /(?:^|\/)(?:[\w.-]*(?:openapi|swagger|api-?docs?)[\w.-]*|(?:openapi|swagger|api-?docs)\/(?:[\w.-]+\/)*[\w.-]+)\.(?:json|ya?ml)$/i

/** Somebody kept what was true once. */
const isOfOldDays = /(?:^|[\W_])(?:backups?|bak|old|deprecated)(?=[\W_])/i

/**
 * `docs/openapi.yaml` matches by its name and `swagger/v1/shop.json` by its folder.
 * `openapi.old.json` is turned down, while the `old` in `threshold.json` doesn't count, as a
 * letter stands before it.
 */
export const isApiDocument = (path: string): boolean =>
  described.test(path) && !isTestFile(path) && !isOfOldDays.test(path)

/** An operation as a document of the program describes it, with what its references lead to; schemas keep theirs. */
export interface DocumentedOperation {
  method: string
  path: string
  parameters: JsonObject[]
  requestBody?: ReturnType<typeof toScanBody>
  responses: ReturnType<typeof toScanResponses>
  /** Undefined where nothing is said of who may call it. */
  security?: JsonObject[]
}

export interface OwnDocument {
  operations: DocumentedOperation[]
  /**
   * Schemas by name, still holding their references, so those in the operations can be looked up
   * here.
   */
  schemas: JsonObject
  securitySchemes: JsonObject
}

/**
 * No other `@` may stand between the start of the comment and the tag. The `g` flag has to stay:
 * `matchAll` throws without it.
 */
const comment = /\/\*\*(?:(?!\*\/)[^@])*@(?:swagger|openapi)\b((?:(?!\*\/)[\s\S])*)\*\//g

export const isDescribedInComments = (source: string): boolean => /\* @(?:swagger|openapi)\b/.test(source)

/** `/** @openapi /orders: …`: a document in pieces, each above the code that it is about. */
export function documentInComments(sources: readonly string[]): JsonObject {
  const [paths, components]: JsonObject[] = [{}, {}]
  // Merges one level below the name: `get` and `post` of `/orders` from two pieces both stay, but
  // of two `get` the later one wins.
  const add = (all: JsonObject, more: unknown) => {
    for (const [name, value] of Object.entries(recordOf(more)))
      all[name] = { ...recordOf(all[name]), ...recordOf(value) }
  }
  for (const [, text = ''] of sources.flatMap((source) => [...source.matchAll(comment)])) {
    let said: JsonObject
    try {
      // Takes at most one space after the star, since the rest is indentation that YAML needs: ` *
      // get:` becomes `  get:`.
      said = recordOf(parseYaml(text.replace(/^[ \t]*\*(?: |$)/gm, '')))
    } catch {
      continue // Nobody reads that piece.
    }
    add(paths!, said.paths)
    // A piece may name its addresses at the top, without `paths` around them.
    add(paths!, Object.fromEntries(Object.entries(said).filter(([name]) => name.startsWith('/'))))
    add(components!, said.components)
  }
  return { openapi: '3.0.0', info: { title: '', version: '' }, paths, components }
}

/** Larger ones would take longer than the code. */
const largest = 20_000_000

/** Undefined for what is no such document, or a broken one. */
export function readOwnDocument(source: string | JsonObject): OwnDocument | undefined {
  if (typeof source === 'string' && source.length > largest) return undefined
  try {
    const isJson = typeof source === 'string' && source.trimStart().startsWith('{')
    const given = typeof source !== 'string' ? source : isJson ? JSON.parse(source) : parseYaml(source)
    // A document without `paths` counts as none, even if it names its version.
    if (!isRecord(given) || !(given.openapi ?? given.swagger) || !isRecord(given.paths)) return undefined
    return ownDocument(upgradeFrom31To32(upgradeFrom30To31(upgradeFrom20To30(given))) as OpenApiDocument)
  } catch {
    return undefined
  }
}

/** The members of these names. Others may refer to what isn't taken over, such as headers and examples. */
const only = (names: string, value: JsonObject): JsonObject =>
  Object.fromEntries(names.split(' ').flatMap((name) => (name in value ? [[name, value[name]]] : [])))

const plainContent = (content: unknown) =>
  Object.fromEntries(
    Object.entries(recordOf(content)).map(([type, media]) => [
      type,
      only('schema itemSchema', recordOf(media)),
    ]),
  )

const withPlainContent = (names: string, value: JsonObject): JsonObject => ({
  ...only(names, value),
  ...(isRecord(value.content) && { content: plainContent(value.content) }),
})

function ownDocument(document: OpenApiDocument): OwnDocument {
  const read = (value: unknown) => recordOf(dereference(value, document))
  const operationOf = (path: string, item: JsonObject, method: string, operation: Operation) => {
    // References are followed first, because a bare `$ref` has no `name` or `in` to compare.
    const own = listOf(operation.parameters).map(read)
    const isOwn = (one: JsonObject) => own.some((other) => other.name === one.name && other.in === one.in)
    const shared = listOf(item.parameters).map(read)
    // An empty list on the operation wins over what the document says, and stays distinct from
    // undefined.
    const security = operation.security ?? document.security
    const body =
      operation.requestBody && withPlainContent('description required', read(operation.requestBody))
    const responses = Object.entries(recordOf(operation.responses)).map(([status, one]) => [
      status,
      withPlainContent('description', read(one)),
    ])
    // A shared parameter gives way only to one with the same name and place: `id` in the path and
    // `id` in the query both stay.
    return {
      method: method.toUpperCase(),
      path,
      parameters: [...shared.filter((one) => !isOwn(one)), ...own].map((one) =>
        only('name in required description schema', one),
      ),
      ...(body && { requestBody: toScanBody(body as RequestBody) }),
      responses: toScanResponses(Object.fromEntries(responses)),
      ...(Array.isArray(security) && { security: security.map(recordOf) }),
    }
  }
  return {
    operations: Object.entries(document.paths ?? {}).flatMap(([path, item]) =>
      listOperations(item).map(([method, operation]) => operationOf(path, recordOf(item), method, operation)),
    ),
    schemas: recordOf(document.components?.schemas),
    securitySchemes: Object.fromEntries(
      Object.entries(recordOf(document.components?.securitySchemes)).map(([name, one]) => [name, read(one)]),
    ),
  }
}
