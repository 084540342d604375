import { type JsonObject, listOf } from '../../base/record'
import { toOperation } from '../../codescan/model/build-document'
import { namedSchemas } from '../../codescan/model/named-schemas'
import { inferredMark, ProposedSchemas } from '../../codescan/model/proposed-schema'
import type { ScanOperation } from '../../codescan/model/records'
import { openPlaces } from '../../codescan/model/untyped-schema-locations'
import type { Operation } from '../../openapi/document'
import { publicPart } from '../../openapi/secrets/document'

const longestSchemas = 30_000

/** What a model's answer can say, by the gaps that this closes. */
const answerFor: Record<string, string> = {
  'path-dynamic': 'address',
  'path-param-untyped': 'pathSchema',
  'auth-unknown': 'signIn',
  'body-unknown': 'bodySchema',
  'body-schema-unknown': 'bodySchema',
  'query-unknown': 'querySchema',
  'header-unknown': 'headerSchema',
  'response-unknown': 'responseSchemas',
  'response-schema-unknown': 'responseSchemas',
  'sse-events-unknown': 'sseEvents',
}

/** What is wanted where the contract has no place for it yet, or nothing open there. */
const wanted: Record<string, string> = {
  'path-dynamic': 'operation: at which address the program answers it',
  'path-param-untyped': 'path: the type of each variable',
  'auth-unknown': 'security: whether it is right',
  'body-unknown': 'requestBody: whether there is one, and what is in it',
  'body-schema-unknown': 'requestBody: whether it is right and complete',
  'query-unknown': 'query: which parameters are read',
  'header-unknown': 'header: which headers are read',
  'response-unknown': 'responses: what is answered if all goes well',
  'response-schema-unknown': 'responses: whether they are right and complete',
  'sse-events-unknown': 'events: what each of them holds',
}

/** The same by the first word of a place in the contract. */
const saying = {
  requestBody: 'bodySchema',
  query: 'querySchema',
  header: 'headerSchema',
  responses: 'responseSchemas',
}
type Place = keyof typeof saying

/** There is something about these gaps that a model can say. */
export const canBeAsked = (gaps: readonly string[]): boolean => gaps.some((gap) => answerFor[gap])

/** A contract as a model gets to see it, again and again: what it refers to is shown once. */
export class ContractView {
  readonly #seen = new Set<string>()
  #isKnown = false

  constructor(private readonly schemas: JsonObject) {}

  of(operation: ScanOperation, gaps: readonly string[]) {
    const contract = toOperation(operation)
    const open = openPlaces(contract, this.schemas)
    const told = open.map((place) => saying[/^\w+/.exec(place)![0] as Place])
    const missing = gaps.filter((gap) => answerFor[gap] && !told.includes(answerFor[gap]))
    const unseen = this.#unseenIn(contract).map((name) => [name, this.schemas[name]])
    const fitting = openFirst(Object.fromEntries(unseen))
    for (const name of Object.keys(fitting)) this.#seen.add(name)
    // Who was asked once has looked, and may have found that there is none.
    const unusual = this.#isKnown ? [] : unusualIn(operation, gaps)
    this.#isKnown = true
    return {
      asked: [...new Set([...gaps.flatMap((gap) => answerFor[gap] ?? []), ...told])],
      open: [...open, ...missing.map((gap) => wanted[gap]), ...unusual],
      contract: publicPart(withoutMarks(contract)),
      schemas: publicPart(fitting),
    }
  }

  /** There was no room yet for all that it refers to. */
  hasMore(operation: ScanOperation): boolean {
    const unseen = this.#unseenIn(toOperation(operation))
    return unseen.some((name) => JSON.stringify(this.schemas[name]).length < longestSchemas)
  }

  #unseenIn(contract: Operation): string[] {
    return namedSchemas(contract, this.schemas).filter(
      (name) => name in this.schemas && !this.#seen.has(name),
    )
  }
}

/** What following the code has not found, though most have it: it may have lost the way. */
function unusualIn(
  { method, security, requestBody, responses = [] }: ScanOperation,
  gaps: readonly string[],
): string[] {
  const isForAll = !listOf(security).length && /^(?:post|put|patch|delete)$/i.test(method)
  const isGiven = !requestBody && /^(?:post|put|patch)$/i.test(method) && !gaps.includes('body-unknown')
  const isAnswered = responses.some(({ statusCode }) => /^(?:2|default$)/.test(statusCode))
  return [
    ...(isForAll && !gaps.includes('auth-unknown')
      ? ['security: nothing was found that callers need; whether anybody may do this']
      : []),
    ...(isGiven ? ['requestBody: none was found; whether there is one'] : []),
    ...(isAnswered || gaps.includes('response-unknown')
      ? []
      : ['responses: none with 2xx was found; whether there is one']),
  ]
}

/** Who has written which part is told to people. */
const withoutMarks = (contract: Operation): Operation =>
  JSON.parse(JSON.stringify(contract, (name, value) => (name === inferredMark ? undefined : value)))

/** As many schemas as a question has room for: those that leave something open, then those that others may refer to. */
function openFirst(schemas: JsonObject): JsonObject {
  const known = new ProposedSchemas(schemas)
  const entries = Object.entries(schemas)
  const isOpen = ([, schema]: [string, unknown]) => !known.saysAll(schema)
  let left = longestSchemas
  return Object.fromEntries(
    [...entries.filter(isOpen), ...entries.filter((entry) => !isOpen(entry))].filter((entry) => {
      const { length } = JSON.stringify(entry)
      if (length > left) return false
      left -= length
      return true
    }),
  )
}
