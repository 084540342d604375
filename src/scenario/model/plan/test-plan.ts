import { isJsonType } from '../../../base/media-type'
import { onlyNameInBraces } from '../../../base/names-in-braces'
import { type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import { uniqueName } from '../../../base/unique-name'
import {
  type OpenApiDocument,
  type Operation,
  ownMember,
  type RequestBody,
  setMember,
} from '../../../openapi/document'
import { holdsFile } from '../../../openapi/example-value/draft-value'
import { exampleMaker } from '../../../openapi/example-value/example-maker'
import { isSampleFile } from '../../../openapi/example-value/sample-files'
import { identifierIn } from '../../../openapi/identifier-in'
import { isOncePerRequest } from '../../../openapi/judge/once-per-request'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { bodyTypes } from '../../../openapi/reading/body-types'
import { findOperation, operationParameters, type PlacedOperation } from '../../../openapi/reading/operations'
import { dereference } from '../../../openapi/references/resolve-reference'
import { partsOf } from '../../../openapi/schemas/parts-of'
import { isFormType } from '../../../request/model/form-rows'
import { responseSchemaFor } from '../../../request/model/schemas/operation-schemas'
import type { Translate } from '../../../request/model/translate'
import type { ScenarioDefinition, ScenarioRequest, ScenarioStep, ScenarioValues } from './scenario-plan'

/** A variable for a parameter or a property, and no other's. */
export function variableNameFor(name: string, used: Set<string>): string {
  const variable = uniqueName(camelCase(name), (candidate) => used.has(candidate), '')
  used.add(variable)
  return variable
}

function camelCase(name: string): string {
  if (/^[\p{L}_][\p{L}\d_]*$/u.test(name)) return name[0]!.toLowerCase() + name.slice(1)
  const [first, ...others] = name.split(/[^\p{L}\d]+/u).filter(Boolean)
  if (!first) return 'value'
  const capitalized = others.map((piece) => piece[0]!.toUpperCase() + piece.slice(1).toLowerCase())
  return first.toLowerCase() + capitalized.join('')
}

/**
 * A plan that calls operations one after the other, with a variable for each value that they must be given. Which thing
 * a path means is taken from an earlier answer where that says it.
 */
export function buildTestPlan(
  references: readonly string[],
  document: OpenApiDocument,
  t: Translate,
): { plan: ScenarioDefinition; error?: undefined } | { error: string; plan?: undefined } {
  const places: PlacedOperation[] = []
  for (const reference of references) {
    const blank = reference.indexOf(' ')
    if (blank < 1) return { error: t('aiChat.scenarioFlow.chooseEndpoint') }
    const place = { method: reference.slice(0, blank).toLowerCase(), path: reference.slice(blank + 1).trim() }
    const found = findOperation(document, place)
    if (!found) return { error: t('aiChat.scenarioFlow.endpointNotInSpec', { ref: reference.toUpperCase() }) }
    places.push(found)
  }

  const steps: PlannedStep[] = []
  const used = new Set<string>()
  const variables = new Map<string, string>()
  /** @param owner what has the name: a part of the request, or the path before it. Steps that mean the same share it. */
  const open = (owner: string, name: string): string => {
    if (isOncePerRequest(name)) return '{{$guid}}'
    const key = `${owner} ${name}`
    const variable = variables.get(key) ?? variableNameFor(name, used)
    if (!variables.has(key)) takeFromAnswer(variable, owner, name)
    variables.set(key, variable)
    return `{{${variable}}}`
  }
  // What a list begins with belongs to somebody: only a plan that changes nothing takes it unasked.
  const onlyReads = places.every(({ method }) => method === 'get')
  const takeFromAnswer = (variable: string, collection: string, name: string) => {
    for (const [index, { request }] of steps.entries()) {
      const place = places[index]!
      const isSource = place.method === 'post' || onlyReads
      if (!isSource || `${place.path.replace(/\/$/, '')}/` !== collection) continue
      const keys = identifierIn(exampleAnswer(place, document), name)
      if (!keys) continue
      request.extract = [...(request.extract ?? []), { name: variable, from: 'body', path: asJsonPath(keys) }]
      return
    }
  }
  /** Who changes a thing may have to show that nobody else has done so since it was read. */
  const takeState = (place: PlacedOperation, step: PlannedStep) => {
    const [, state] = Object.entries(step.request.values?.header ?? {}).find(isState) ?? []
    const reader = steps.findLast(
      (_, index) => places[index]!.path === place.path && tellsState(places[index]!, document),
    )
    const name = onlyNameInBraces(textOf(state))
    const taken = reader?.request.extract ?? []
    if (!reader || !name || taken.some((each) => each.name === name)) return
    reader.request.extract = [...taken, { name, from: 'header', key: 'ETag' }]
  }
  for (const place of places) {
    const step = stepFor(place, document, open, t)
    takeState(place, step)
    steps.push(step)
  }

  const [{ ref, name }] = steps as [PlannedStep]
  return {
    plan: {
      name: t(`aiChat.scenarioFlow.${steps.length > 1 ? 'nameOfFlow' : 'nameOfSingle'}`, { ref }),
      ...(steps.length === 1 && name !== ref && { description: name }),
      stopOnFailure: true,
      steps,
    },
  }
}

const isState = ([name]: [string, unknown]): boolean => /^if-match$/i.test(name)

/** Whether an answer has the header that tells the state of a thing; nearly every answer to a reader may have it. */
const tellsState = ({ method, operation }: PlacedOperation, document: OpenApiDocument): boolean =>
  method === 'get' ||
  successesOf(operation).some((status) => {
    const { headers } = recordOf(dereference(ownMember(operation.responses, status), document))
    return Object.keys(recordOf(headers)).some((name) => /^etag$/i.test(name))
  })

type PlannedStep = ScenarioStep & { ref: string; name: string; request: ScenarioRequest }

function stepFor(
  place: PlacedOperation,
  document: OpenApiDocument,
  open: (owner: string, name: string) => string,
  t: Translate,
): PlannedStep {
  const { method, path, operation } = place
  const ref = formatOperationRef(method, path)
  const values: ScenarioValues = {}
  for (const { in: location, name, required } of operationParameters(document, place)) {
    const isSent = location === 'path' || (required && isPlace(location))
    if (!name || !isSent) continue
    values[location] ??= {}
    const owner = location === 'path' ? path.split(`{${name}}`)[0]! : location
    setMember(values[location], name, open(owner, name))
  }
  Object.assign(
    values,
    neededBody(place, document, (name) => open('body', name)),
  )

  const status = onlySuccess(operation)
  return {
    ref,
    name: typeof operation.summary === 'string' ? operation.summary : ref,
    request: {
      values,
      ...(status && {
        assertions: [
          { name: t('aiChat.scenarioFlow.answersWith', { status }), assert: 'status', value: status },
        ],
      }),
    },
  }
}

function exampleAnswer({ operation }: PlacedOperation, document: OpenApiDocument): unknown {
  // Of "2XX" the first digit is enough.
  const status = Number.parseInt(successesOf(operation)[0] ?? '', 10) || undefined
  const schema = responseSchemaFor(operation, status, 'application/json', document)
  return exampleMaker(document).valueFor(schema, { side: 'answer' })
}

/** A list's first item is `$[0]`. */
const asJsonPath = (keys: string[]): string =>
  `$${keys.map((key) => (/^\d+$/.test(key) ? `[${key}]` : `.${key}`)).join('')}`

const isPlace = (location: unknown): location is 'query' | 'header' | 'cookie' =>
  ['query', 'header', 'cookie'].includes(String(location))

/** What a body can't do without, with a variable for each text or number; else the document's own example. */
function neededBody(
  place: PlacedOperation,
  document: OpenApiDocument,
  open: (name: string) => string,
): ScenarioValues {
  const written = recordOf(dereference(place.operation.requestBody, document)) as RequestBody
  const content = recordOf(dereference(written.content, document)) as RequestBody['content']
  const [type] = bodyTypes(content)
  if (type === undefined) return {}
  const media = recordOf(dereference(ownMember(content, type), document))
  const maker = exampleMaker(document)
  const example = maker.bodyOf(media, type, 'request')
  const needed = (schema: unknown, whole: unknown): JsonObject | undefined => {
    const { required, schemaOf } = bodyMembers(schema, document)
    if (required.length === 0) return undefined
    const least = Object.fromEntries(required.map((name) => [name, ownMember(whole, name)]))
    // Where kinds differ only in what they may have, what they must have is not enough.
    const hasFiles = type === 'multipart/form-data'
    const enough = recordOf(maker.fitted(least, schema, { side: 'request', hasFiles }))
    const names = new Set([...required, ...Object.keys(enough)])
    return Object.fromEntries(
      Array.from(names, (name) => {
        const shown = enough[name]
        return [name, shown === undefined || isOpen(schemaOf(name), document, type) ? open(name) : shown]
      }),
    )
  }
  if (isJsonType(type) || isFormType(type)) {
    const items = partsOf(media.schema, document).find((part) => part.items)?.items
    const item = items && needed(items, listOf(example)[0])
    const body = item ? [item] : needed(media.schema, example)
    if (body) return { body }
  }
  if (written.required !== true && !['post', 'put', 'patch'].includes(place.method)) return {}
  // No server knows a body of "image/*".
  const contentType = type.includes('*') && isSampleFile(example) ? example.contentType : undefined
  return { ...(example !== undefined && { body: example }), ...(contentType && { contentType }) }
}

/** Whether somebody can type a value: neither is there only one, nor has it parts, nor is it a file. */
function isOpen(schema: unknown, document: OpenApiDocument, type: string): boolean {
  return partsOf(schema, document).every((part) => {
    const { const: only, enum: choices, type: kind, properties, items } = part
    const isFixed = only !== undefined || (Array.isArray(choices) && choices.length === 1)
    const hasParts = kind === 'object' || kind === 'array' || properties !== undefined || items !== undefined
    return !isFixed && !hasParts && !(type === 'multipart/form-data' && holdsFile(part))
  })
}

/** What a body is made of: where there is a choice, that of the first. What the server makes up is not sent. */
function bodyMembers(schema: unknown, document: OpenApiDocument) {
  const parts = partsOf(schema, document)
  const chosen = parts.flatMap(({ oneOf, anyOf }) => {
    const choices = [...listOf(oneOf), ...listOf(anyOf)]
    return choices.length > 0 ? partsOf(choices[0], document) : []
  })
  const all = [...parts, ...chosen]
  const schemaOf = (name: string) => ({
    allOf: all.map(({ properties }) => ownMember(properties, name)).filter((each) => each !== undefined),
  })
  const isMade = (name: string) => partsOf(schemaOf(name), document).some(({ readOnly }) => readOnly === true)
  const required = new Set(all.flatMap((part) => listOf(part.required).map(textOf)))
  return { required: [...required].filter((name) => !isMade(name)), schemaOf }
}

const successesOf = ({ responses }: Operation): string[] =>
  Object.keys(recordOf(responses))
    .filter((status) => /^2/.test(status))
    .sort()

/** The status of an answer that does what was asked for; nothing where the document allows several, or names none. */
function onlySuccess(operation: Operation): number | undefined {
  const [success, ...others] = successesOf(operation)
  return others.length === 0 && Number(success) ? Number(success) : undefined
}
