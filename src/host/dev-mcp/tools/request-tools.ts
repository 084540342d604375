import { errorText } from '../../../base/error-text'
import type { JsonObject } from '../../../base/record'
import type { OpenApiDocument } from '../../../openapi/document'
import { operationProtocol } from '../../../openapi/operation-protocol'
import type { CallValues } from '../../../request/model/sending/operation-call'
import { backendOf, callBackend, chosenBackend, exampleValues } from '../call-backend'
import { type Assertion, checkAnswer } from '../check-answer'
import { findOperation, type LocatedOperation, operationsOf } from '../operations'
import { baseUrlParameter, refParameter, type Tool, type ToolContext } from '../tool'

const longestBody = 20_000
/** Clients wait a minute for a tool. */
const mostOperations = 50
const atOnce = 4

const refs = {
  type: 'array',
  items: { type: 'string' },
  description: 'The operations, each as "METHOD /path". Without it those that only read.',
}
const headers = {
  type: 'object',
  additionalProperties: { type: 'string' },
  description: 'Sent with each request, such as Authorization.',
}
const values = {
  type: 'object',
  description: 'What the request carries.',
  properties: {
    path: { type: 'object', description: 'Path parameters by name.' },
    query: { type: 'object', description: 'Query parameters by name.' },
    header: { type: 'object', description: 'Headers by name.' },
    body: { description: 'The body, as a JSON value or as text.' },
  },
  additionalProperties: false,
}

export const requestTools: Tool[] = [
  {
    name: 'ping_target',
    description: 'Check whether the backend can be reached, and how fast it answers.',
    parameters: { baseUrl: baseUrlParameter },
    effect: 'reads',
    async run({ baseUrl }, context, signal) {
      const url = backendOf(await context.specification.document(), context, baseUrl)
      try {
        const root = { method: 'get', path: '/' }
        const { status, durationMs } = await callBackend(
          context,
          { paths: { '/': { get: {} } } },
          root,
          {},
          url,
          signal,
        )
        return { url, reachable: true, status, durationMs }
      } catch (error) {
        return { url, reachable: false, error: errorText(error) }
      }
    },
  },
  {
    name: 'send_request',
    description:
      'Call an operation of the backend with values of your own. Answers the response, and whether it is as documented.',
    parameters: { ref: refParameter, values, baseUrl: baseUrlParameter },
    required: ['ref'],
    effect: 'destroys',
    async run({ ref, values: given, baseUrl }, context, signal) {
      const document = await context.specification.document()
      const found = findOperation(document, ref)
      const response = await callBackend(
        context,
        document,
        found,
        (given ?? {}) as CallValues,
        chosenBackend(context, baseUrl),
        signal,
      )
      const isLong = response.body.length > longestBody
      return {
        ...response,
        body: response.body.slice(0, longestBody),
        ...(isLong && { bodyLength: response.body.length }),
        assertions: checkAnswer(found.operation, response, document),
      }
    },
  },
  {
    name: 'run_contract_tests',
    description:
      'Send requests made from the examples of the document, and check status and schema of each answer. At most 50 operations at a time.',
    parameters: {
      refs,
      tag: { type: 'string', description: 'Only operations with this tag.' },
      headers,
      baseUrl: baseUrlParameter,
    },
    effect: 'destroys',
    async run(args, context, signal) {
      const { results, leftOut } = await probe(args, context, signal)
      const failed = results.filter(
        ({ error, assertions }) => error || assertions?.some(({ passed }) => !passed),
      )
      return { passed: results.length - failed.length, failed: failed.length, leftOut, results }
    },
  },
  {
    name: 'detect_drift',
    description:
      'Find out where the backend and the document differ: missing endpoints, failing connections, answers that are not as documented. Sends only requests that read, for at most 50 operations at a time.',
    parameters: { refs, headers, baseUrl: baseUrlParameter },
    effect: 'acts',
    async run(args, context, signal) {
      const { results, leftOut } = await probe(args, context, signal, onlyReads)
      const drifts = results.flatMap((result) => {
        const drift = driftOf(result)
        return drift ? [{ ref: result.ref, ...drift }] : []
      })
      return { checked: results.length, leftOut, drifts }
    },
  },
]

interface Result {
  ref: string
  status?: number
  durationMs?: number
  assertions?: Assertion[]
  error?: string
}

function driftOf({
  status = 0,
  assertions = [],
  error,
}: Result): { kind: string; detail: string } | undefined {
  if (error) return { kind: 'unreachable', detail: error }
  const broken = assertions.filter(({ passed }) => !passed)
  if (broken.length === 0) return undefined
  const detail = broken.flatMap(({ problems = [] }) => problems).join('; ')
  return { kind: [404, 405, 501].includes(status) ? 'missing endpoint' : 'mismatch', detail }
}

/** Calls the chosen operations, a few at a time. */
async function probe(
  args: JsonObject,
  context: ToolContext,
  signal: AbortSignal,
  isWanted: (operation: LocatedOperation) => boolean = () => true,
) {
  const document = await context.specification.document()
  const backend = chosenBackend(context, args.baseUrl)
  const chosen = chosenOperations(document, args).filter(isWanted)
  const waiting = chosen.slice(0, mostOperations)
  const results: Result[] = []
  const work = async () => {
    for (let next = waiting.shift(); next && !signal.aborted; next = waiting.shift()) {
      results.push(
        await tryOperation(next.ref, document, backend, context, args.headers as JsonObject, signal),
      )
    }
  }
  await Promise.all(Array.from({ length: atOnce }, work))
  return { results, leftOut: Math.max(0, chosen.length - mostOperations) }
}

/** Nothing of the backend's changes unless whoever asks has named the operation. */
const onlyReads = ({ method, operation }: LocatedOperation): boolean =>
  ['get', 'head', 'query'].includes(method) && operationProtocol(operation) === 'http'

function chosenOperations(document: OpenApiDocument, { refs: named, tag }: JsonObject): LocatedOperation[] {
  if (Array.isArray(named)) return named.map((ref) => findOperation(document, ref))
  return operationsOf(document).filter(
    (each) => onlyReads(each) && (tag === undefined || each.operation.tags?.includes(String(tag))),
  )
}

async function tryOperation(
  ref: string,
  document: OpenApiDocument,
  backend: string | undefined,
  context: ToolContext,
  headers: JsonObject = {},
  signal: AbortSignal,
): Promise<Result> {
  try {
    const located = findOperation(document, ref)
    const values = exampleValues(document, located)
    values.header = { ...values.header, ...headers }
    const response = await callBackend(context, document, located, values, backend, signal)
    const { status, durationMs } = response
    return { ref, status, durationMs, assertions: checkAnswer(located.operation, response, document) }
  } catch (error) {
    return { ref, error: errorText(error) }
  }
}
