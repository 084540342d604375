/*
 * Fills gaps in scanned operations from API documents that the program brings along. The documents
 * are taken one after the other: each is matched to the operations by method and address, whatever
 * stands before all addresses, and a `Filling` then builds a new project from the pairs. Within
 * it, the document's schemas get free names first, then it is weighed whether the document is
 * outdated, and then the open operations are filled. All of that shares one map of schemas and one
 * of security schemes, which end up in the new project. The result is kept if the document built
 * from it validates.
 */
import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { buildDocument } from '../../codescan/model/build-document'
import { untoldResponse } from '../../codescan/model/gaps'
import type { ScanMedia, ScanOperation, ScanProject, ScanResponse } from '../../codescan/model/records'
import { groupBy } from '../../openapi/import/group-by'
import { templateNames } from '../../openapi/path-template'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { holdsUnknown, isBareEnvelope, isEmpty, isHollow, saysOnlyObject } from '../types/left-open'
import type { DocumentedOperation, OwnDocument } from './own-documents'

// What the code leaves open, a document of the program's own may say. Where both speak, the code is right; a document
// that tells of other operations, or of other things, is about another program or of earlier days.

/** The project with what its documents say of the gaps; one that would spoil what is made of it says nothing. */
export async function fillFromDocuments(
  project: ScanProject,
  documents: Iterable<OwnDocument | undefined>,
): Promise<ScanProject> {
  let filled = project
  // Reading one takes its time.
  if (!project.operations.some(isOpen)) return project
  // Each document works on what those before it have filled. A gap that an earlier one closed is
  // no longer open, so the order of the documents decides which one is heard.
  for (const document of documents) {
    const next = document ? new Filling(filled, document).project : filled
    // Without pairs, `Filling` hands back the very project it was given, so comparing identity is
    // enough to skip the validation.
    if (next === filled) continue
    const { valid } = await validateOpenApiDocument(buildDocument(next))
    // A result that fails is dropped as a whole, and the next document starts again from the last
    // valid project.
    if (valid) filled = next
  }
  return filled
}

const isOpen = ({ gaps }: ScanOperation) => gaps.length > 0

/** `/orders/{id}/` is `/orders/{}`. */
const shapeOf = (path: string) => path.replace(/\{[^}]*\}/g, '{}').replace(/(?<=.)\/$/, '')

/** Fewer operations may agree by chance. */
const fewest = 3

/** The endings of an address with what stands before each, the whole of it first. */
function* endingsOf({
  method,
  path,
}: {
  method: string
  path: string
}): Generator<[end: string, start: string]> {
  // `GET /shop/orders/{id}/` has the parts ``, `shop`, `orders` and `{}`. It gives `GET
  // shop/orders/{}` after nothing, `GET orders/{}` after `/shop`, `GET {}` after `/shop/orders`,
  // and last `GET ` after the whole path, which fits the root `/`. No more than four segments are
  // cut off.
  const parts = shapeOf(path).split('/')
  for (let at = 1; at <= Math.min(5, parts.length); at++)
    yield [`${method} ${parts.slice(at).join('/')}`, parts.slice(0, at).join('/')]
}

/** The scanned operations with what a document says of them; one of both may have something before all addresses. */
function paired(
  operations: readonly ScanOperation[],
  documented: readonly DocumentedOperation[],
): Map<ScanOperation, DocumentedOperation> {
  // Pairs are collected by what one side has before the address, so that those under one key all
  // agree on the same difference.
  const found = new Map<string, Map<ScanOperation, DocumentedOperation>>()
  // The space in the key tells whose addresses are longer: `/api ` when the scanned ones begin
  // with `/api`, ` /api` when the documented ones do. An operation noted twice under one key keeps
  // the later partner.
  const note = (start: string, operation: ScanOperation, said: DocumentedOperation) =>
    found.set(start, (found.get(start) ?? new Map()).set(operation, said))
  const wholeOf = (one: { method: string; path: string }) => endingsOf(one).next().value![0]
  const said = groupBy(documented, wholeOf)
  const scanned = groupBy(operations, wholeOf)
  for (const operation of operations)
    for (const [end, start] of endingsOf(operation))
      for (const one of said.get(end) ?? []) note(`${start} `, operation, one)
  // An empty start is left out here, since the loop above has already noted the addresses that are
  // the same on both sides.
  for (const one of documented)
    for (const [end, start] of endingsOf(one))
      for (const operation of start ? (scanned.get(end) ?? []) : []) note(` ${start}`, operation, one)
  // The difference that pairs the most operations wins, and all other pairs are dropped. A
  // document of 10 operations needs 5 pairs, one of 4 still needs 3.
  const [best] = [...found.values()].sort((one, other) => other.size - one.size)
  return best && best.size >= Math.max(fewest, documented.length / 2) ? withoutRivals(best) : new Map()
}

/** Of `/orders/{id}` and `/orders/{rest}`, a document means the one whose variables it names. */
function withoutRivals(
  pairs: ReadonlyMap<ScanOperation, DocumentedOperation>,
): Map<ScanOperation, DocumentedOperation> {
  // The end is compared because the scanned path may have variables of its own in front:
  // `tenant,id` ends with `id`. Where no rival has the names, all of them stay.
  const isNamed = ([operation, said]: [ScanOperation, DocumentedOperation]) =>
    templateNames(operation.path).join().endsWith(templateNames(said.path).join())
  const ofEach = groupBy([...pairs], ([, said]) => said)
  return new Map(
    [...ofEach.values()].flatMap((rivals) => (rivals.some(isNamed) ? rivals.filter(isNamed) : rivals)),
  )
}

const isGood = ({ statusCode }: { statusCode: string }) => /^(?:[23]|default$)/.test(statusCode)
const isQuery = (one: JsonObject) => one.in === 'query'

/** The names of the fields of a thing, or of each in a list. */
function fieldsOf(schema: JsonObject, resolved: (schema: JsonObject) => JsonObject, depth = 0): string {
  // The depth ends lists that contain themselves. A schema without properties gives an empty text,
  // which `#isOutdated` takes as nothing to compare.
  const { type, items, properties } = resolved(schema)
  return type === 'array' && depth < 5
    ? fieldsOf(recordOf(items), resolved, depth + 1)
    : Object.keys(recordOf(properties)).sort().join()
}

/**
 * One document applied to one project, all of it in the constructor; the outcome is read from
 * `project`. The given project is not changed: operations and maps are copied before anything is
 * put into them.
 */
class Filling {
  readonly project: ScanProject
  readonly #schemas: Map<string, JsonObject>
  readonly #securitySchemes: JsonObject

  constructor(project: ScanProject, document: OwnDocument) {
    const own = project.components.map(({ name, schema }) => [name, recordOf(schema)] as const)
    this.#schemas = new Map(own)
    this.#securitySchemes = { ...recordOf(project.securitySchemes) }
    const pairs = paired(project.operations, document.operations)
    if (pairs.size === 0) {
      this.project = project
      return
    }
    // The names have to be settled before anything of the document is used: its `User` may be
    // another thing than the `User` of the code, and both stay.
    const names = this.#take(document.schemas)
    // Going through JSON also makes a copy, so the document keeps its own names. A reference to a
    // name that the document doesn't define stays as it is.
    const renamed = <Value>(value: Value): Value =>
      JSON.parse(
        JSON.stringify(value).replace(/"#\/components\/schemas\/([^"]+)"/g, (whole, name: string) =>
          names.has(name) ? `"#/components/schemas/${names.get(name)}"` : whole,
        ),
      )
    for (const [name, schema] of Object.entries(document.schemas))
      this.#schemas.set(names.get(name)!, renamed(recordOf(schema)))
    // This looks into the document as it was written, with its old names, while schemas of the
    // code are found in the shared map.
    const isOutdated = this.#isOutdated(pairs, document)
    const operations = project.operations.map((operation) => {
      const said = isOpen(operation) ? pairs.get(operation) : undefined
      if (!said) return operation
      // Who may call a program changes less often than what it says.
      const { method, path, security } = said
      // With no parameters, answers or body to offer, only what it says of security can still be
      // taken over from an outdated document.
      const still = { method, path, parameters: [], responses: [], ...(security && { security }) }
      return this.#filled(operation, isOutdated ? still : renamed(said), document)
    })
    // This has to come after the operations are filled, because filling them may add security
    // schemes to the map.
    this.project = {
      ...project,
      operations,
      components: [...this.#schemas].map(([name, schema]) => ({ name, schema })),
      ...(Object.keys(this.#securitySchemes).length > 0 && { securitySchemes: this.#securitySchemes }),
    }
  }

  /** Whether more bodies and answers that the code tells wholly have other fields there than the same. */
  #isOutdated(pairs: ReadonlyMap<ScanOperation, DocumentedOperation>, { schemas }: OwnDocument): boolean {
    const said = (schema: JsonObject) =>
      typeof schema.$ref === 'string' ? recordOf(schemas[schema.$ref.split('/').at(-1)!]) : schema
    let [same, other] = [0, 0]
    const compare = (known: ScanMedia | undefined, told: ScanMedia | undefined) => {
      const [own, theirs] = [
        fieldsOf(recordOf(known?.schema), this.#resolved),
        fieldsOf(recordOf(told?.schema), said),
      ]
      // No fields on one side prove nothing, so such a pair counts for neither.
      if (own === '' || theirs === '') return
      if (own === theirs) same++
      else other++
    }
    for (const [{ gaps, responses, requestBody }, documented] of pairs) {
      // Only where the code left nothing open about answers can a difference be held against the
      // document; the same goes for bodies below.
      if (!gaps.some((gap) => gap.startsWith('response')))
        compare(responses.find(isGood)?.content?.[0], documented.responses.find(isGood)?.content?.[0])
      if (!gaps.some((gap) => gap.startsWith('body')))
        compare(requestBody?.content[0], documented.requestBody?.content[0])
    }
    // A tie speaks for the document, and so does having nothing to compare.
    return other > same
  }

  /** The names that the document's schemas get beside those of the code. */
  #take(schemas: JsonObject): ReadonlyMap<string, string> {
    const taken = new Set(this.#schemas.keys())
    return new Map(
      Object.keys(schemas).map((name) => {
        // Each name given is taken at once, so two schemas of the document can't end up with the
        // same one.
        const free = uniqueName(name, (one) => taken.has(one), '')
        taken.add(free)
        return [name, free]
      }),
    )
  }

  #filled(operation: ScanOperation, said: DocumentedOperation, document: OwnDocument): ScanOperation {
    const closed = new Set<string>()
    // Asks for one gap of this operation, unlike the function of the same name outside the class.
    const isOpen = (gap: string) => operation.gaps.includes(gap)
    const filled = { ...operation }
    if (isOpen('response-unknown') && said.responses.some(this.#isTelling)) {
      // The placeholder for an unknown answer goes, while answers that the code does tell win over
      // the document's with the same status.
      const known = operation.responses.filter(({ statusCode }) => statusCode !== untoldResponse.statusCode)
      const others = said.responses.filter(
        (one) => !known.some(({ statusCode }) => statusCode === one.statusCode),
      )
      // Statuses are compared as text, which puts `default` after the numbers.
      filled.responses = [...known, ...others].sort((one, other) =>
        one.statusCode < other.statusCode ? -1 : 1,
      )
      closed.add('response-unknown')
    } else if (isOpen('response-schema-unknown')) {
      filled.responses = operation.responses.map((response) => {
        const same = said.responses.find(({ statusCode }) => statusCode === response.statusCode)
        return response.content && same?.content
          ? { ...response, content: this.#media(response.content, same.content) }
          : response
      })
    }
    // Only good answers count: an error whose schema is open doesn't keep the gap. Closing a gap
    // that the operation never had changes nothing.
    if (this.#saysAll(filled.responses.filter(isGood).flatMap(({ content }) => content ?? [])))
      closed.add('response-schema-unknown')
    if (said.requestBody && (isOpen('body-unknown') || isOpen('body-schema-unknown'))) {
      const known = operation.requestBody?.content ?? []
      // What is read as it comes may be anything but JSON.
      const content = known.every(({ schema }) => isEmpty(schema ?? {}))
        ? said.requestBody.content
        : this.#media(known, said.requestBody.content)
      // Whatever else the code knows of the body, apart from its content, stays.
      filled.requestBody = { ...(operation.requestBody ?? said.requestBody), content }
      closed.add('body-unknown')
      if (this.#saysAll(content)) closed.add('body-schema-unknown')
    }
    const query = said.parameters.filter(isQuery)
    const plainName = ({ name }: JsonObject) => String(name).replace(/\[\]$/, '')
    // `ids[]` and `ids` count as the same name. If the code reads `page` and the document lists
    // only `limit`, the document's query is not used at all; otherwise it replaces the code's
    // query parameters.
    const isListed = (one: JsonObject) =>
      !isQuery(one) || query.some((other) => plainName(other) === plainName(one))
    if (isOpen('query-unknown') && query.length > 0 && operation.parameters.every(isListed)) {
      filled.parameters = [...operation.parameters.filter((one) => !isQuery(one)), ...query]
      closed.add('query-unknown')
    }
    const security = isOpen('auth-unknown') ? this.#security(said, document) : undefined
    if (security) {
      filled.security = security
      closed.add('auth-unknown')
    }
    const gaps = operation.gaps.filter((gap) => !closed.has(gap))
    return { ...filled, gaps, confidence: gaps.length === 0 ? 'high' : operation.confidence }
  }

  /** Hasty documentation says `200: OK` of everything, `string` or `{ code, msg }`: what comes with that, it doesn't tell. */
  #isTelling = (one: ScanResponse): boolean =>
    isGood(one) &&
    (one.content ? !one.content.some((media) => this.#isHasty(media)) : /^(?:204|3)/.test(one.statusCode))

  #isHasty({ mediaType, schema }: ScanMedia): boolean {
    const said = this.#resolved(recordOf(schema))
    return isBareEnvelope(said) || (/json/.test(mediaType) && canonicalJson(said) === '{"type":"string"}')
  }

  /** Who may call it, as far as the document names the way. */
  #security({ security = [] }: DocumentedOperation, document: OwnDocument): JsonObject[] | undefined {
    // Schemes that the document doesn't define fall out here, and the count of keys below notices
    // it. An alternative that lost one would ask for less than the document says, so then nothing
    // is taken and the gap stays.
    const named = security.map((requirement) =>
      Object.fromEntries(
        Object.entries(requirement).flatMap(([name, scopes]) => {
          const scheme = document.securitySchemes[name]
          return isRecord(scheme) ? [[this.#schemeName(name, scheme), scopes]] : []
        }),
      ),
    )
    const isWhole = named.every(
      (one, at) =>
        Object.keys(one).length > 0 && Object.keys(one).length === Object.keys(security[at]!).length,
    )
    return named.length > 0 && isWhole ? named : undefined
  }

  #schemeName(wanted: string, scheme: JsonObject): string {
    // Two schemes that differ only in these remarks are one, and the name already in use is kept.
    const plain = ({ description: _, bearerFormat: __, ...rest }: JsonObject) => canonicalJson(rest)
    const known = Object.entries(this.#securitySchemes).find(
      ([, one]) => plain(recordOf(one)) === plain(scheme),
    )
    if (known) return known[0]
    // Old documents have names with spaces, which no new one may have.
    const allowed = wanted.replace(/[^\w.-]/g, '_')
    const name = uniqueName(allowed, (one) => Object.hasOwn(this.#securitySchemes, one), '')
    this.#securitySchemes[name] = scheme
    return name
  }

  #media(known: readonly ScanMedia[], said: readonly ScanMedia[]): ScanMedia[] {
    return known.map((media) => {
      // Without the same media type, the first of the document stands in; `#isAlike` then decides
      // whether it can be about the same thing.
      const same = said.find(({ mediaType }) => mediaType === media.mediaType) ?? said[0]
      return same && !media.itemSchema && this.#isAlike(media.schema, same.schema)
        ? { ...media, schema: this.#joined(recordOf(media.schema), recordOf(same.schema)) }
        : media
    })
  }

  #saysAll = (content: readonly ScanMedia[]): boolean =>
    !content.some(({ schema, itemSchema }) => this.#isOpen(recordOf(schema ?? itemSchema)))

  #isOpen = (schema: JsonObject): boolean =>
    holdsUnknown(schema, { resolved: this.#resolved }) ||
    saysOnlyObject(this.#resolved(schema)) ||
    isHollow(schema, { resolved: this.#resolved })

  /**
   * Follows one reference. A name that leads nowhere gives an empty schema, which `#isAlike` lets
   * pass.
   */
  #resolved = (schema: JsonObject): JsonObject => {
    const name = typeof schema.$ref === 'string' ? schema.$ref.split('/').at(-1)! : undefined
    return name === undefined ? schema : (this.#schemas.get(name) ?? {})
  }

  /** Whether both may be of the same thing: of the same kind, with names that mostly stand in both. */
  #isAlike(known: unknown, said: unknown, depth = 0): boolean {
    const [one, other] = [known, said].map((schema) => this.#resolved(recordOf(schema))) as [
      JsonObject,
      JsonObject,
    ]
    // Nothing known on one side contradicts nothing. The depth also ends types that refer to
    // themselves.
    if (depth > 5 || isEmpty(one) || isEmpty(other)) return true
    const parts = listOf(one.anyOf ?? one.oneOf)
    if (parts.length > 0) return parts.some((part) => this.#isAlike(part, other, depth + 1))
    const choices = listOf(other.anyOf ?? other.oneOf ?? other.allOf)
    if (choices.length > 0) return choices.some((part) => this.#isAlike(one, part, depth + 1))
    // `null` is left out, so a nullable text is still a text. Kinds rule a match out only if both
    // sides name some.
    const kinds = [one, other].map(({ type, properties }) =>
      properties ? ['object'] : [type].flat().filter((kind) => kind !== undefined && kind !== 'null'),
    ) as [unknown[], unknown[]]
    if (kinds[0].length > 0 && kinds[1].length > 0 && !kinds[0].some((kind) => kinds[1].includes(kind)))
      return false
    if (one.type === 'array') return this.#isAlike(one.items, other.items, depth + 1)
    const names = Object.keys(recordOf(one.properties))
    const shared = names.filter((name) => Object.hasOwn(recordOf(other.properties), name))
    // At least half of the code's names must stand in the document: of `id`, `name` and `total`,
    // two shared are enough (4 >= 3), one is not (2 < 3).
    return names.length === 0 || !other.properties || shared.length * 2 >= names.length
  }

  /** What is known, with what is said of its open parts. */
  #joined(given: JsonObject, said: JsonObject, depth = 0): JsonObject {
    // What is complete is returned as given, with its reference. An open one is written out in
    // place instead, so the component that others refer to stays unchanged.
    if (depth > 8 || !this.#isOpen(given)) return given
    const known = this.#resolved(given)
    const other = this.#resolved(said)
    if (isEmpty(known) || saysOnlyObject(known) || isHollow(known, { resolved: this.#resolved })) return said
    const parts = listOf(known.anyOf).map(recordOf)
    // Each variant is joined with the whole of what is said, not with a variant of its own.
    if (parts.length > 0) return { ...known, anyOf: parts.map((part) => this.#joined(part, said, depth + 1)) }
    if (known.type === 'array') {
      return { ...known, items: this.#joined(recordOf(known.items), recordOf(other.items), depth + 1) }
    }
    if (!isRecord(known.properties) || !isRecord(other.properties)) return given
    // The mark says that the code may have more fields than were found. Only then are further
    // names of the document added; without it, just the known fields are filled. The mark itself
    // is dropped once joined.
    const { 'x-discovery-incomplete': incomplete, ...rest } = known
    const properties = { ...known.properties }
    for (const [name, schema] of Object.entries(other.properties)) {
      if (name in properties)
        properties[name] = this.#joined(recordOf(properties[name]), recordOf(schema), depth + 1)
      else if (incomplete) properties[name] = schema
    }
    return { ...rest, properties }
  }
}
