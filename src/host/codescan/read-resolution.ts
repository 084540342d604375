/*
 * Turns the text of a model's answer into a `Proposal`: a resolution, or a failure that says why
 * there is none. The text is parsed, members wrapped in their own name are unwrapped, and each
 * member is brought into one agreed form. Which schemas and other statements are left after that
 * decides between a resolution with content, a bare outcome and a failure. Nothing is kept between
 * calls.
 */
import { findModelJson } from '../../ai/model/model-json'
import { isFilled, isRecord, type JsonObject, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { type ContractPart, contractParts } from '../../codescan/model/gaps'
import { schemaNames } from '../../codescan/model/proposal-draft'
import type {
  GapResolution,
  ScanDiagnostic,
  ScanFailureReason,
  SecurityScheme,
} from '../../codescan/model/records'

export type Proposal =
  | { success: true; resolution: GapResolution }
  | {
      success: false
      error: string
      reason: ScanFailureReason
      diagnostic?: ScanDiagnostic
    }

type Failure = Extract<Proposal, { success: false }>

export const failure = (reason: ScanFailureReason, error: string, diagnostic?: ScanDiagnostic): Failure => ({
  success: false,
  reason,
  error,
  ...(diagnostic && { diagnostic }),
})

/** A model's answer is outside input: only what has the agreed shape is let in, or means the same. */
export function readResolution(content: string): Proposal {
  // Some write around it what they think.
  const answer = findModelJson(content, isAnswer) ?? tryJson(content)
  // JSON that parses but is a bare number or string gets past this check and fails at the next
  // one, with a different diagnostic.
  if (answer === undefined) return failure('parse', 'The answer of the model is no JSON.', 'INVALID_JSON')
  if (!isRecord(answer))
    return failure('parse', 'The answer of the model is no object.', 'UNSUPPORTED_REVIEW_SHAPE')
  // Unwrapping has to come first, since `resolutionIn` and its helpers look at the members as they
  // stand.
  return resolutionIn(Object.fromEntries(Object.entries(answer).map(withoutRepeated)))
}

/** Some write `"address": { "address": "/pets" }`. */
function withoutRepeated([name, value]: [string, unknown]): [string, unknown] {
  // The object must have that one key and no other: `{ "address": "/pets" }` under `address`
  // becomes `/pets`, while a schema under `bodySchema` stays whole.
  const isRepeated = isRecord(value) && Object.keys(value).length === 1 && name in value
  return [name, isRepeated ? value[name] : value]
}

function resolutionIn(answer: JsonObject): Proposal {
  // An absent or unknown confidence doesn't make the answer fail; it counts as `medium`.
  const confidence = ['high', 'medium', 'low'].find((one) => one === answer.confidence) ?? 'medium'
  // Undefined both for a sign-in that was left out and for one that can't be read; `unprovenIn`
  // tells the two apart.
  const signIn = signInOf(answer.signIn)
  const unproven = unprovenIn(answer)
  const { address, server, bodyRequired } = answer
  // These statements make an answer even without a schema. Confidence and rationale stay out of
  // this object, as they alone say nothing about the contract. Of `served` only `false` is kept.
  const said = {
    ...(answer.served === false && { served: false as const }),
    ...(isFilled(address) && { address }),
    ...(isFilled(server) && { server }),
    ...(signIn && { signIn }),
    ...(typeof bodyRequired === 'boolean' && { bodyRequired }),
    ...(unproven.length > 0 && { unproven }),
  }
  const rest = {
    confidence: confidence as GapResolution['confidence'],
    ...(typeof answer.rationale === 'string' && { rationale: answer.rationale.slice(0, 2000) }),
    ...said,
  }
  // The helpers pass on what they don't recognise, so that a value of the wrong kind reaches the
  // check below instead of vanishing.
  const schemas: JsonObject = {
    bodySchema: schemaIn(answer.bodySchema),
    pathSchema: parametersIn(answer.pathSchema),
    querySchema: parametersIn(answer.querySchema),
    headerSchema: parametersIn(answer.headerSchema),
    cookieSchema: parametersIn(answer.cookieSchema),
    responseHeaders: isRecord(answer.responseHeaders)
      ? Object.fromEntries(
          Object.entries(answer.responseHeaders).map(([status, one]) => [status, parametersIn(one)]),
        )
      : answer.responseHeaders,
    responseSchemas: isRecord(answer.responseSchemas)
      ? Object.fromEntries(
          Object.entries(answer.responseSchemas).map(([status, one]) => [status, schemaIn(one)]),
        )
      : answer.responseSchemas,
    sseEvents: schemaIn(answer.sseEvents),
  }
  // A null, an empty text or an empty object counts as not given, so an answer that fills in every
  // member isn't refused for it.
  const given = schemaNames.filter((name) => !isLeftOut(schemas[name]))
  const { outcome } = answer
  // This comes before the outcome is looked at: `no-change` beside a readable `signIn` yields the
  // sign-in and drops the outcome, because callers take a resolution with an outcome for one that
  // changes nothing.
  if (given.length === 0 && Object.keys(said).length > 0) return { success: true, resolution: rest }
  if (given.length === 0 && (outcome === 'no-change' || outcome === 'insufficient'))
    return { success: true, resolution: { ...rest, outcome } }
  // One value of the wrong kind refuses the whole answer, even if the other schemas are fine. Only
  // `bodySchema` may also be a list, and not an empty one.
  if (given.some((name) => !isRecord(schemas[name]) && !(name === 'bodySchema' && isList(schemas[name])))) {
    return failure('parse', 'A schema in the answer of the model is none.', 'SCHEMA_REJECTED')
  }
  // Reached when there is no schema, no other statement and no known outcome, as with a rationale
  // alone.
  if (given.length === 0) {
    return failure('parse', 'The answer of the model has no schema.', 'UNSUPPORTED_REVIEW_SHAPE')
  }
  return {
    success: true,
    resolution: { ...Object.fromEntries(given.map((name) => [name, schemas[name]])), ...rest },
  }
}

/**
 * One of these names is enough, even with null as its value, to pick the answer out of the
 * surrounding text.
 */
const isAnswer = (value: unknown) =>
  isRecord(value) &&
  ['outcome', 'address', 'server', 'served', 'signIn', 'proof', ...schemaNames].some((name) => name in value)

/** The same in several media types. */
const isList = (value: unknown): value is JsonObject[] =>
  Array.isArray(value) && value.length > 0 && value.every(isRecord)

/** Parts that a model can't prove, which it says by having no place for them, or has said in a way that can't be read. */
function unprovenIn({ proof, signIn }: JsonObject): ContractPart[] {
  const places = recordOf(proof)
  // A part counts only if `proof` names it with an empty value: `{ "signIn": null }` reports
  // `signIn`, but a part that `proof` doesn't mention is not reported.
  const isMissing = (part: string) => part in places && !places[part]
  const isUnread = !isLeftOut(signIn) && !signInOf(signIn)
  // Filtering the known parts drops invented names and lists `signIn` once, even if both
  // conditions hold.
  return contractParts.filter((part) => isMissing(part) || (part === 'signIn' && isUnread))
}

/** Some fill in all members that they may have. */
const isLeftOut = (value: unknown) =>
  value === undefined ||
  value === null ||
  value === '' ||
  (isRecord(value) && Object.keys(value).length === 0)

/** Some give what holds a schema in OpenAPI: `{ description, content: { "text/html": { schema } } }`. */
function schemaIn(value: unknown): unknown {
  if (isList(value)) return value.map(schemaIn)
  const [media] = Object.entries(recordOf(recordOf(value).content))
  // A plain schema such as `{ "type": "string" }` has no `content` and is returned as it is.
  if (!media || !isRecord(recordOf(media[1]).schema)) return value
  const [mediaType, { schema }] = media as [string, { schema: JsonObject }]
  // The pattern also matches types like `application/problem+json`. For others the media type
  // would be lost with the wrapper, so it moves into the schema: `text/html` ends up as
  // `contentMediaType`.
  return /json/.test(mediaType) ? schema : { ...schema, contentMediaType: mediaType }
}

/** And some a list of parameters. */
function parametersIn(value: unknown): unknown {
  if (!Array.isArray(value)) return value
  // Entries without a name in text can't become a property and are dropped.
  const all = value.map(recordOf).filter(({ name }) => typeof name === 'string')
  return {
    type: 'object',
    properties: Object.fromEntries(all.map(({ name, schema }) => [name, recordOf(schema)])),
    required: all.filter(({ required }) => required === true).map(({ name }) => name),
  }
}

/** Ways to sign in, if each can be written into a document; half of them would be wrong. */
function signInOf(said: unknown): GapResolution['signIn'] {
  if (said === 'right') return said
  if (isLeftOut(said)) return undefined
  // The outer list holds alternatives, an inner list what is needed together. `flat` opens one
  // level only, so a single scheme and a list take the same path and inner lists survive.
  const needs = [said].flat().map((one) => (Array.isArray(one) ? whole(one.map(schemeOf)) : schemeOf(one)))
  return whole(needs)
}

/**
 * One undefined entry makes the whole list undefined, so `basic` beside an unreadable entry gives
 * no sign-in at all. An empty list stays an empty list.
 */
const whole = <Value>(all: (Value | undefined)[]): Value[] | undefined =>
  all.every((one) => one !== undefined) ? all : undefined

/**
 * Builds each scheme anew from the members it knows, so extras such as `bearerFormat` don't get
 * through, and `Bearer` becomes `bearer`.
 */
function schemeOf(said: unknown): SecurityScheme | undefined {
  const { type, scheme, in: place, name, description } = recordOf(said)
  if (type === 'http' && /^(?:bearer|basic|digest)$/i.test(String(scheme)))
    return { type, scheme: String(scheme).toLowerCase() }
  if (
    type === 'apiKey' &&
    /^(?:header|query|cookie)$/.test(String(place)) &&
    typeof name === 'string' &&
    name
  )
    return { type, in: place, name, ...(typeof description === 'string' && { description }) }
  if (type === 'mutualTLS') return { type }
  // In OpenAPI an empty requirement means that no sign-in is needed, so `{}` is valid as one of
  // several alternatives. On its own it never gets here, as `signInOf` takes it for left out.
  return isRecord(said) && Object.keys(said).length === 0 ? {} : undefined
}
