import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type GapCode, untoldResponse } from '../../codescan/model/gaps'
import type { Confidence, ScanMedia, ScanOperation, ScanResponse } from '../../codescan/model/records'
import type { Parameter } from '../../openapi/document'
import { templateNames } from '../../openapi/path-template'
import type { FunctionCode } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { PathForm } from '../frameworks/path-styles'
import type { FoundRoute } from '../frameworks/routes'
import { phraseOf } from '../frameworks/status'
import { type Contract, formType, type Reply } from '../program/contract'
import { hasHole, holdsWhole, type Input, membersOf, texts } from '../program/values'
import { binary } from '../types/basics'
import { anyOf, withoutNull } from '../types/combined'
import { namedFields } from '../types/field-names'
import { askedIn, sentFor } from '../types/given'
import { holdsUnknown, isEmpty, isHollow, saysOnlyObject } from '../types/left-open'
import { asNeeded } from '../types/needed-fields'
import type { Schemas } from '../types/schemas'
import { saysStatusAlone } from './status-alone'
import { usualHeaders } from './usual-headers'

/** `request.values['api_key']`, which looks into forms and the address alike: the key stands where it signs in. */
function forgetKeys({ body, bodyTypes }: Contract, signIns: readonly JsonObject[]): void {
  if (!bodyTypes.has(formType)) return
  const keys = signIns.filter(({ name, in: place }) => place === 'query' && body.members.delete(`${name}`))
  if (keys.length > 0 && body.isUntold) bodyTypes.delete(formType)
}

/** Above a class, `@Consumes("application/x-www-form-urlencoded")` stands for its GETs, too: these send forms in their address. */
function formToQuery({ method, body, bodyTypes, query }: Contract): void {
  if (method !== 'GET' || !bodyTypes.has(formType) || isDeclared(body)) return
  for (const [name, one] of body.members) if (!query.members.has(name)) query.members.set(name, one)
}

/** What the code says of one operation, and which parts of it the code does not say. */
export function operationOf(
  { route, tags }: FoundRoute,
  { path, types }: PathForm,
  contract: Contract,
  schemas: Schemas,
): ScanOperation {
  const gaps = new Set<GapCode>(contract.gaps)
  if (contract.security.size > 0) gaps.delete('auth-unknown')
  const note = (gap: GapCode, isOpen: boolean) => {
    if (isOpen) gaps.add(gap)
  }
  const handler = codeOf(route)
  const code = handler?.code
  // Credentials are described there.
  const signIns = [...contract.security.values()].map(({ scheme }) => scheme)
  forgetKeys(contract, signIns)
  if (route.module.language === 'java') formToQuery(contract)
  const isScript = route.module.language === 'javascript'
  const headers = inputParameters('header', withEnvironment(contract), schemas, note)
  const parameters = [
    ...pathParameters(path, types, contract, schemas, note, isScript),
    ...inputParameters('query', contract.query, schemas, note).map((one) =>
      route.module.language === 'php' ? asListed(one) : one,
    ),
    // Node.js joins what is sent several times under one name.
    ...headers.map((one) => (isScript ? { ...one, schema: onlyOne(recordOf(one.schema)) } : one)),
    ...inputParameters('cookie', contract.cookie, schemas, note),
  ].filter(({ name, in: place }) => !signIns.some((one) => one.name === name && one.in === place))
  const isChange = /^(?:POST|PUT|PATCH)$/.test(contract.method)
  const isAside = isScript && isBodyAside(contract) && !namesBody(code)
  const requestBody = isAside ? undefined : bodyOf(contract, schemas, { isUsual: isChange, isScript }, note)
  note(
    'body-unknown',
    isChange &&
      !requestBody &&
      (!contract.isFollowed || contract.isBodyElsewhere || contract.body.isPassedOn),
  )
  const responses = responsesOf(contract, schemas, note)
  note(
    'response-schema-unknown',
    contract.method === 'GET' &&
      responses.some(({ statusCode, content }) => statusCode === '200' && !content) &&
      !saysStatusAlone(route.module.language, code),
  )
  // Nor does anybody ask for an error: what answers when all goes well wasn't found.
  const good = responses
    .filter(({ statusCode }) => statusCode.startsWith('2'))
    .flatMap(({ content = [] }) => content)
  note(
    'response-schema-unknown',
    contract.method === 'GET' &&
      good.length > 0 &&
      good.every(({ schema }) => isError(schemas.resolved(recordOf(schema)))),
  )
  // Nor for an object in which there is never anything.
  note(
    'response-schema-unknown',
    isScript && contract.method === 'GET' && good.some(({ schema }) => isHollow(recordOf(schema), schemas)),
  )
  note(
    'response-schema-unknown',
    contract.isCut && contract.replies.some(({ status, value }) => value && /^(?:2|default)/.test(status)),
  )
  const isDynamic = /\{[^}]*\?\}/.test(path)
  const name = contract.operationId ?? nameIn(handler?.name ?? code?.name)
  const summary = firstSentence(code?.doc) ?? contract.summary ?? (name && sentenceOf(name))
  const description = contract.description ?? restOf(code?.doc)
  const security = requirementsOf(contract)
  return {
    method: contract.method,
    path,
    ...(name && { operationId: name }),
    ...(summary && { summary }),
    ...(description && description !== summary && { description }),
    tags: contract.tags.length > 0 ? contract.tags : tags,
    ...(contract.deprecated && { deprecated: true }),
    parameters,
    ...(requestBody && { requestBody }),
    responses,
    ...(security.length > 0 && { security }),
    gaps: [...gaps].sort(),
    confidence: confidenceOf(gaps, isDynamic || !contract.isFollowed),
  }
}

/** `{ error, code }` */
const isError = ({ properties, required }: JsonObject): boolean => {
  const names = Object.keys(recordOf(properties))
  return (
    names.some((name) => /^err(?:or)?$/i.test(name) && listOf(required).includes(name)) &&
    names.every((name) => /^(?:err(?:or)?|code|id|status|message|details?|description|path)$/i.test(name))
  )
}

const confidenceOf = (gaps: ReadonlySet<GapCode>, isUnsure: boolean): Confidence => {
  if (gaps.has('path-dynamic')) return 'low'
  if (gaps.size === 0) return 'high'
  return isUnsure ? 'low' : 'medium'
}

type Note = (gap: GapCode, isOpen: boolean) => void

function withEnvironment({ header, environment }: Contract): Input {
  for (const [name, input] of environment.members) {
    const words = /^HTTP_(\w+)$/.exec(name)?.[1]?.toLowerCase().split('_')
    const own = words?.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join('-')
    if (own && !header.members.has(own)) header.members.set(own, input)
  }
  return header
}

/** `remove(guild: string | Guild)` was called with what an address holds: a text. */
function plainPart(schema: JsonObject, schemas: Schemas): JsonObject {
  const all = listOf(schema.anyOf).map(recordOf)
  const plain = all.filter((one) => schemas.resolved(one).properties === undefined)
  return plain.length === 1 && all.length > 1 ? plain[0]! : schema
}

/** `Array.isArray(id) ? id[0] : id`: an address has one of each, and so have headers. */
const onlyOne = (schema: JsonObject): JsonObject =>
  schema.type === 'array' && isRecord(schema.items) ? schema.items : oneOrMany(schema)

/** `string | string[]`, as servers say it of any parameter, means one value for whoever sends it. */
function oneOrMany(schema: JsonObject): JsonObject {
  const [one, many, another] = listOf(schema.anyOf).map(recordOf)
  const isEither = one && many && !another && many.type === 'array'
  return isEither && canonicalJson(recordOf(many.items)) === canonicalJson(one) ? one : schema
}

function pathParameters(
  path: string,
  types: PathForm['types'],
  contract: Contract,
  schemas: Schemas,
  note: Note,
  isScript: boolean,
): Parameter[] {
  const typed = contract.path.typed && schemas.resolved(schemas.ofType(contract.path.typed))
  return templateNames(path).map((name) => {
    const input = contract.path.members.get(name)
    const said = recordOf(typed?.properties)[name]
    // `@PathVariable Long[] ids` takes `1,2,3`.
    const used = (isScript ? onlyOne : oneOrMany)(input ? schemas.ofInput(input) : {})
    // `find(id: string | number)` says less of it than what declares it.
    const own = isRecord(said) && (isEmpty(used) || used.anyOf) ? said : used
    const usual = contract.path.isWhole ? texts : own
    const schema = plainPart(withoutNull(isEmpty(own) ? (types[name] ?? usual) : own), schemas)
    note('path-param-untyped', isEmpty(schema))
    // A type that reads itself from an address has one text there.
    const isWhole = schema.oneOf !== undefined || schemas.resolved(schema).properties !== undefined
    return { name, in: 'path', required: true, schema: isWhole ? { ...texts } : schema }
  })
}

const ofAnyNames = /"(?:Headers(?:Init)?|IncomingHttpHeaders|(?:Readonly)?URLSearchParams)"/

function inputParameters(
  place: 'query' | 'header' | 'cookie',
  input: Input,
  schemas: Schemas,
  note: Note,
): Parameter[] {
  const gap = place === 'header' ? 'header-unknown' : 'query-unknown'
  // `function session(headers: Headers)` says nothing of which there are.
  const isOfAnyNames = ofAnyNames.test(JSON.stringify(input.typed?.type ?? ''))
  const typed =
    !isOfAnyNames && input.typed ? sentFor(schemas.resolved(schemas.ofType(input.typed))) : undefined
  // `headers: Record<string, string>` doesn't either.
  const said = place === 'header' && !typed?.properties ? undefined : typed
  const properties = Object.entries(recordOf(said?.properties))
  const written = new Set<string>()
  const parameters = [...input.members].flatMap(([name, one]): Parameter[] => {
    // `headers['X-App'] ?? headers['x-app']` is one header.
    const isAgain = place === 'header' && written.has(name.toLowerCase())
    written.add(name.toLowerCase())
    if (isAgain) return []
    // The type of a parameter says more than its use.
    if (properties.some(([other]) => other === name)) return []
    if (place === 'header' && usualHeaders.test(name)) return []
    // Where a setting that has its name is empty, there is none.
    if (name === '') return []
    // What a setting calls it, only the running program knows.
    if (hasHole(name)) {
      note(gap, place === 'query' || one.required === true)
      return []
    }
    const schema = schemas.ofInput(one)
    note(gap, place === 'query' && isEmpty(schema))
    // `?filter[town]=Delft`
    const isObject = place === 'query' && schemas.resolved(schema).type === 'object'
    const style = isObject && { style: 'deepObject', explode: true }
    return [withDescription({ name, in: place, required: one.required === true, schema, ...style })]
  })
  if (said) {
    const required = new Set(askedIn(said))
    // `struct{}` says that there are none.
    if (!said.properties) note(gap, true)
    for (const [name, property] of properties) {
      if (input.written.has(name)) continue
      note(gap, isEmpty(property))
      // `start || end ? between(query) : 'today'`, whatever the type of all parameters says
      const isNeeded = input.members.get(name)?.required ?? required.has(name)
      parameters.push(withDescription({ name, in: place, required: isNeeded, schema: recordOf(property) }))
    }
  } else {
    // `for key := range query` looks for names that only it knows.
    const takesAny = input.isPassedOn || (place === 'query' && input.item !== undefined)
    note(gap, takesAny && !input.isWhole && place !== 'cookie')
  }
  return parameters
}

/** Of `?id=1&id=2` PHP keeps the last: a list is `?id[]=1&id[]=2`. */
const asListed = (one: Parameter): Parameter =>
  recordOf(one.schema).type === 'array' && !one.name?.endsWith('[]') ? { ...one, name: `${one.name}[]` } : one

/** What is said of a parameter stands beside its schema. */
function withDescription({ schema, ...parameter }: Parameter): Parameter {
  const { description, ...rest } = oneOrMany(withoutNull(recordOf(schema)))
  return {
    ...parameter,
    ...(typeof description === 'string' && { description }),
    schema: rest,
  }
}

/** `const { query, body } = await parse(request)` stands in all handlers: this one does nothing with the body. */
const isBodyAside = ({ body, replies, ...contract }: Contract): boolean =>
  !body.isUsed &&
  !contract.isBodyElsewhere &&
  !contract.isHandedOn &&
  !contract.isCut &&
  !replies.some(({ value }) => holdsWhole(value, body))

/** `places.update(request.params.id, request.body)`: it goes where nothing tells what it holds. */
const namesBody = (code: FunctionCode | undefined): boolean =>
  /\},"name":"body"/.test(JSON.stringify(code?.body ?? ''))

const isDeclared = ({ typed, schema, members, ...input }: Input): boolean =>
  typed !== undefined ||
  input.isDeclared ||
  [...members.values()].some((one) => one.isDeclared) ||
  (schema !== undefined && schema.type !== 'string')

function bodyOf(
  contract: Contract,
  schemas: Schemas,
  { isUsual, isScript }: { isUsual: boolean; isScript: boolean },
  note: Note,
): ScanOperation['requestBody'] {
  const { body, needed } = contract
  // Code that answers several methods reads the body of another one.
  const isOfOther = /^(?:GET|HEAD)$/.test(contract.method) && !isDeclared(body)
  if (contract.bodyTypes.size === 0 || isOfOther) return undefined
  // `typeof request.body === 'string' ? JSON.parse(request.body) : request.body`: JSON that is sent is hardly ever one text.
  const isText = body.schema?.type === 'string' && !body.schema.format && !body.isDeclared
  if (isScript && isText && contract.bodyTypes.has('application/json')) body.schema = undefined
  const isUntyped = isScript && !body.typed && !body.schema
  const said = isUntyped ? namedFields(schemas.ofInput(body)) : schemas.ofInput(body)
  const schema = body.typed && needed.size > 0 ? asNeeded(schemas, said, body.typed, needed) : said
  // Code that looks at the requests of all methods says nothing of those that have no body.
  if (!isUsual && isEmpty(schema)) return undefined
  // What a field of a request may be is all that its reader has to know: `Value any`.
  const asked = { resolved: (one: JsonObject) => schemas.resolved(one), isSent: true }
  const isOpen = holdsUnknown(schema, asked, new Set(), 1)
  note('body-schema-unknown', isOpen || saysOnlyObject(sentFor(schemas.resolved(schema))))
  const content = [...contract.bodyTypes].map((mediaType): ScanMedia => ({ mediaType, schema }))
  return { required: contract.bodyRequired ?? true, content }
}

function responsesOf(contract: Contract, schemas: Schemas, note: Note): ScanResponse[] {
  const byStatus = new Map<string, Reply[]>()
  for (const reply of contract.replies)
    byStatus.set(reply.status, [...(byStatus.get(reply.status) ?? []), reply])
  // Refusals alone are no answer, but an operation that is gone or to come has no other than 410 or 501.
  const isNone = [...byStatus.keys()].every((status) => /^4(?:0[135]|10|29)$|^5/.test(status))
  const isAnswer = ([status, replies]: [string, Reply[]]) =>
    !replies.every((one) => one.isBefore) &&
    (isNone ? /^(?:410|501)$/ : /^[123d]/).test(status) &&
    !replies.every(
      (one) =>
        one.isOfError || (status === 'default' && (isProblem(one) || (byStatus.size > 1 && saysError(one)))),
    )
  note('response-unknown', ![...byStatus].some(isAnswer))
  if (byStatus.size === 0) return [{ ...untoldResponse }]
  // Beside an answer with a status of its own, the rest are mostly errors: `c.JSON(err.Code, body)`
  const isFine = [...byStatus].some(
    ([status, replies]) => status.startsWith('2') && replies.some(({ value }) => value),
  )
  return [...byStatus]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([statusCode, replies]) => {
      // `res.status(500).json({ error })`: the body of an error is often unclear, and no gap to report.
      const isOther = statusCode === 'default' && byStatus.size > 1
      const isError =
        /^[45]/.test(statusCode) ||
        (isOther && (isFine || replies.every(({ value, isOfError }) => isOfError || value?.is === 'object')))
      // These have no body, whatever the code hands over.
      const isBare = /^(?:204|205|304)$/.test(statusCode)
      const content = isBare ? [] : contentOf(replies, schemas, isError ? () => {} : note)
      const description = replies.find((one) => one.description)?.description ?? phraseOf(statusCode)
      return { statusCode, description, ...(content.length > 0 && { content }) }
    })
}

/** That is written of errors alone. */
const isProblem = ({ mediaType }: Reply) => mediaType?.startsWith('application/problem+') === true

/** `response.status(problem.status).json({ error: problem.message })` */
const saysError = ({ value }: Reply): boolean => {
  const members = membersOf(value)
  return members.has('error') && !members.has('data')
}

/** Such an answer has no parts to tell of. */
const isOfBytes =
  /^(?:image|audio|video|font)\/|^application\/(?:octet-stream|force-download|pdf|(?:x-|epub\+)?(?:zip|gzip|tar)|vnd\.(?:ms-|openxml).*)$/

const isOfText = /^text\/(?!event-stream)|^application\/(?:javascript|xml)$|\+xml$/

function contentOf(replies: readonly Reply[], schemas: Schemas, note: Note): ScanMedia[] {
  const byType = new Map<string, JsonObject[]>()
  for (const reply of replies) {
    if (!reply.mediaType) continue
    const said = reply.schema ?? (reply.typed ? schemas.ofType(reply.typed) : schemas.ofValue(reply.value))
    const isText = isOfText.test(reply.mediaType)
    const isPlain = isEmpty(said) || said.type === 'string'
    const schema = !isPlain
      ? said
      : isText
        ? { type: 'string' }
        : isOfBytes.test(reply.mediaType)
          ? binary
          : said
    byType.set(reply.mediaType, [...(byType.get(reply.mediaType) ?? []), schema])
  }
  // `if err != nil { fmt.Fprint(w, err) }`, or a page for browsers: data comes first.
  const isOther = ([type]: readonly [string, unknown]) => Number(!/\bjson$/.test(type))
  const inOrder = [...byType].toSorted((one, other) => isOther(one) - isOther(other))
  return inOrder.map(([mediaType, all]) => {
    const schema = anyOf(all)
    const isStream = mediaType === 'text/event-stream'
    const isOpen = [schema, ...all].some((one) => holdsUnknown(one, schemas))
    note(isStream ? 'sse-events-unknown' : 'response-schema-unknown', isOpen)
    // Each item of a list is an event of its own.
    const item = schema.type === 'array' ? recordOf(schema.items) : schema
    return isStream ? { mediaType, itemSchema: item } : { mediaType, schema }
  })
}

const sentenceEnd = /\n\s*\n|(?<=\.)\s/

/** The first sentence of a comment. */
export const firstSentence = (doc: string | undefined) =>
  doc?.split(sentenceEnd)[0]?.replace(/\s+/g, ' ').trim()

/** Where a comment begins to list what the program takes and gives: the contract tells that better. */
const lists =
  /^[ \t]*(?:(?:args|arguments|parameters|params|returns?|raises|throws|yields|responses?)[ \t]*:?[ \t]*$|:\w+|<\/?\w+|---)/im

/** The text after the first sentence. */
function restOf(doc = ''): string | undefined {
  const end = sentenceEnd.exec(doc)
  const rest = end ? doc.slice(end.index + end[0].length) : ''
  return rest.slice(0, lists.exec(rest)?.index).trim() || undefined
}

/** Names that every handler could have say nothing. */
const nameIn = (name: string | undefined) =>
  name &&
  !/^(?:default|handler|handle|index|constructor|__invoke|invoke|GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)$/.test(
    name,
  )
    ? name
    : undefined

function sentenceOf(name: string): string {
  const words = name.match(/[A-Z]+(?![a-z])\d*|[A-Z]?[a-z]+\d*|\d+/g)?.map((word) => word.toLowerCase()) ?? [
    name,
  ]
  const [first = '', ...rest] = words
  return [first.charAt(0).toUpperCase() + first.slice(1), ...rest].join(' ')
}

/** Any of these will do, each with what has to be shown in any case. */
function requirementsOf({ security, isSignInOptional }: Contract): Record<string, string[]>[] {
  const besides = [...security].filter(([, one]) => one.isBesides)
  const all = [...security].filter(([, one]) => !one.isBesides)
  const needed = all.map((one) =>
    Object.fromEntries([one, ...besides].map(([scheme, { scopes }]) => [scheme, scopes])),
  )
  return needed.length > 0 && isSignInOptional ? [...needed, {}] : needed
}
