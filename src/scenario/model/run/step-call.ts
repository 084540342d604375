import {
  fillTexts,
  inBraces,
  nestedValues,
  onlyNameInBraces,
  type ValueFor,
} from '../../../base/names-in-braces'
import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import { judgedKinds, longestAnswer } from '../../../openapi/judge/verdict'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { parseOperationRef } from '../../../openapi/operation-ref'
import { findOperation, operationParameters, type PlacedOperation } from '../../../openapi/reading/operations'
import { choicesOf } from '../../../openapi/schemas/parts-of'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import { fillJson } from '../../../request/model/fill-json'
import { operationRequest } from '../../../request/model/operation-request'
import { typedBaseUrl } from '../../../request/model/request-url'
import { RunnerDefaults } from '../../../request/model/runner-settings'
import { requestSchemaFor } from '../../../request/model/schemas/operation-schemas'
import {
  type CallValues,
  callContext,
  type OperationCall,
} from '../../../request/model/sending/operation-call'
import { defined } from '../../../request/model/variables'
import { isEmptyCell, jsonTemplate, typesOf } from '../flow/json-template'
import { type ScenarioStep, type ScenarioValues, stepRef } from '../plan/scenario-plan'
import { webAddress } from '../plan/scenario-server-url'
import { writtenValue } from '../written-value'
import type { RunConfig } from './run-config'
import type { Variables } from './scenario-report'

/** One execution of a step, with what applies to it. */
export interface StepOrder {
  step: ScenarioStep
  document: OpenApiDocument
  config: RunConfig
  variables: Variables
  /** Whether a variable's value comes from a person or a plan, and may hold names in turn; all do where it is missing. */
  isWritten?: (name: string) => boolean
  /** What {{$guid}} and its like make up. */
  generated?: ValueFor
  /** As whom it goes out, where it doesn't sign in by itself. */
  auth?: AuthConfig | null | undefined
}

/** The call that a step stands for. Fails for a variable that nobody has given a value. */
export function stepCall({ step, document, config, variables, isWritten, generated, auth }: StepOrder): {
  found: PlacedOperation
  call: OperationCall
} {
  const { values = {}, scripts = {}, serverUrl } = step.request ?? {}
  const ref = stepRef(step)
  const place = parseOperationRef(ref)
  const found = place && findOperation(document, place)
  if (!found) throw new Error(`The document has no operation ${ref}.`)
  const protocol = operationProtocol(found.operation)
  const { preRequest: before = '', test: after = '' } = scripts
  const hasScripts = Boolean(before || after)
  const isWeb = protocol === 'http' || protocol === 'sse'
  if (hasScripts && !isWeb && protocol !== 'graphql') {
    throw new Error('Scripts run only with HTTP, SSE and GraphQL requests.')
  }

  const known = new Map(Object.entries(variables))
  const valueFor = nestedValues(
    defined((name) => known.get(name) ?? generated?.(name)),
    isWritten,
  )
  const filled = <Value>(value: Value) => fillTexts(value, valueFor) as Value
  const server =
    givenServer(filled(serverUrl)) ??
    givenServer(config.serverUrl) ??
    // The others name their address themselves.
    (isWeb && known.has('baseUrl') ? givenServer(valueFor('baseUrl')) : undefined)
  if (server && !known.get('baseUrl')) known.set('baseUrl', server)

  for (const [name, value] of Object.entries(filled(values.path ?? {}))) {
    if (value === '') throw new Error(`The value of the path parameter "${name}" is empty.`)
  }
  const { timeout } = config
  const call: OperationCall = {
    document,
    place,
    ...(server && { serverUrl: server }),
    ...(auth && { auth }),
    values: callValues(protocol === 'http' ? withAccept(values, document, found) : values, {
      document,
      found,
      known,
      valueFor,
      isOpen: hasScripts,
    }),
    // A script may change them first. What is filled in already means what it says, braces included.
    ...(hasScripts && { variables: Object.fromEntries(known) }),
    // Those of the document were written for somebody else's request.
    scripts: { before, after },
    settings: {
      timeoutMs: timeout,
      maxStreamMs: timeout,
      maxResponseSize: longestAnswer,
      ...config.requester,
      // Where the document describes a redirect, that is the answer.
      ...(Object.keys(recordOf(found.operation.responses)).some((code) => code.startsWith('3')) && {
        followRedirects: false,
      }),
    },
  }
  return { found, call: hasScripts && protocol === 'graphql' ? asPost(call) : call }
}

/**
 * The server that somebody has named, also without its scheme. Fails for a name that leads nowhere: the request would go
 * to the document's own server. A path alone names none.
 */
function givenServer(url = ''): string | undefined {
  const text = url.trim().replace(/^ws(?=s?:)/i, 'http')
  return /^\/(?!\/)/.test(text) ? undefined : (webAddress(text) ?? typedBaseUrl(text))
}

/** Asks for what can be checked, where neither the plan nor the document names a kind of answer. */
function withAccept(
  values: ScenarioValues,
  document: OpenApiDocument,
  found: PlacedOperation,
): ScenarioValues {
  const described = operationParameters(document, found).filter((each) => each.in === 'header')
  const names = [...Object.keys(values.header ?? {}), ...described.map(({ name }) => String(name))]
  const isNamed = names.some((name) => /^accept$/i.test(name))
  return isNamed ? values : { ...values, header: { ...values.header, Accept: judgedKinds } }
}

interface Filling {
  document: OpenApiDocument
  found: PlacedOperation
  known: ReadonlyMap<string, string>
  valueFor: ValueFor
  /** Whoever sends the request fills it in. */
  isOpen: boolean
}

function callValues(values: ScenarioValues, filling: Filling): CallValues {
  const { valueFor, isOpen } = filling
  const fill = <Value>(value: Value) => (isOpen ? value : fillTexts(value, valueFor)) as Value
  const { path, querystring, body, contentType } = values
  const [query, header, cookie] = (['query', 'header', 'cookie'] as const).map(
    (place) => values[place] && withoutEmpty(values[place], place, filling),
  )
  return {
    ...fill({ path, query, header, cookie }),
    ...(querystring && { querystring: queryText(fillTexts(querystring, valueFor)) }),
    ...(contentType && { contentType }),
    ...(body !== undefined && { body: jsonBody(values, filling) ?? fill(body) }),
  }
}

/** Without the parameters that want a number, a list or the like, and have an empty cell. */
function withoutEmpty(members: JsonObject, place: string, { document, found, known, isOpen }: Filling) {
  if (isOpen) return members
  const parameters = operationParameters(document, found).filter((each) => each.in === place)
  const isSent = ([name, value]: [string, unknown]) => {
    const variable = typeof value === 'string' ? onlyNameInBraces(value) : undefined
    const cell = variable && known.get(variable)
    if (cell === undefined || !isEmptyCell(cell)) return true
    const parameter = parameters.find((each) => each.name === name)
    const types = typesOf(choicesOf(parameter?.schema, document))
    if (types.length === 0 || types.includes('string')) return true
    if (parameter?.required === true) throw new Error(`The value of the parameter "${name}" is empty.`)
    return false
  }
  return Object.fromEntries(Object.entries(members).filter(isSent))
}

/** The text of a body that goes out as JSON; nothing for any other. */
function jsonBody({ body, contentType, header = {} }: ScenarioValues, filling: Filling): string | undefined {
  const { document, found, known, valueFor, isOpen } = filling
  const given = contentType ?? Object.entries(header).find(([name]) => /^content-type$/i.test(name))?.[1]
  const type = given ? String(given) : operationRequest(document, found, RunnerDefaults)!.bodyType
  if (!/[/+]json\b/i.test(type)) return undefined
  const written = fillTexts(body, inBraces)
  const schema = requestSchemaFor(found.operation, type, document)
  const text =
    typeof written === 'string'
      ? written
      : jsonTemplate(written, schema, document, (name) => known.get(name), isOpen)
  return isOpen ? text : fillJson(text, valueFor)
}

/** A whole query: as a text, or in its members. Its braces would be taken for those of a path. */
const queryText = (querystring: unknown): string =>
  Object.entries(recordOf(querystring))
    .map(([name, value]) => {
      if (typeof value === 'string' && value.includes('=')) return value
      return pairsText(isRecord(value) ? value : { [name]: value })
    })
    .join('&')
    .replace(/[{}]/g, encodeURIComponent)

const pairsText = (pairs: JsonObject): string =>
  new URLSearchParams(
    Object.entries(pairs).map(([name, value]): [string, string] => [name, writtenValue(value)]),
  ).toString()

/** A GraphQL request as what it is on its way: the debugger fills it in before scripts could see it. */
function asPost(call: OperationCall): OperationCall {
  const { url, body } = callContext(call, String).context.request
  const { origin, pathname, search } = new URL(url)
  const operation: Operation = { requestBody: { content: { 'application/json': {} } } }
  return {
    ...call,
    document: { paths: { [pathname]: { post: operation } } },
    place: { path: pathname, method: 'post' },
    serverUrl: origin,
    values: { ...call.values, querystring: search.slice(1), body },
  }
}
