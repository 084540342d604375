import { canonicalJson } from '../../base/canonical-json'
import { fingerprint } from '../../base/fingerprint'
import type { OpenApiDocument } from '../../openapi/document'
import { formatOperationRef } from '../../openapi/operation-ref'
import { toOperation } from './build-document'
import { namedSchemas } from './named-schemas'
import { ProposedSchemas } from './proposed-schema'
import type { GapReview, ScanComponent, ScanOperation, ScanProject, ScanReport, ScanSidecar } from './records'
import { pathShape } from './spelled-paths'
import { fieldsOn, openPlaces } from './untyped-schema-locations'

export const reportOf = (
  { operations }: ScanProject,
  found: Pick<ScanReport, 'filesScanned' | 'frameworks' | 'services'>,
): ScanReport => {
  const isConfirmed = ({ confidence }: ScanOperation) => confidence === 'high'
  return {
    ...found,
    routesConfirmed: operations.filter(isConfirmed).length,
    routesPartial: operations.filter((operation) => !isConfirmed(operation)).length,
    gaps: operations
      .filter(({ gaps }) => gaps.length > 0)
      .map(({ method, path, gaps }) => ({ route: formatOperationRef(method, path), gaps })),
  }
}

/** The document's schemas, with what the scan knows of them beside. */
export function componentsOf(
  { components }: OpenApiDocument,
  known: readonly ScanComponent[],
): ScanComponent[] {
  const records = new Map(known.map((component) => [component.name, component]))
  return Object.entries(components?.schemas ?? {}).map(([name, schema]) => ({
    ...records.get(name),
    name,
    schema,
  }))
}

/** What is kept of a scan: the next one is compared with it, and merged by it. */
export function sidecarOf({ operations, components }: ScanProject, document: OpenApiDocument): ScanSidecar {
  const schemas = Object.fromEntries(components.map(({ name, schema }) => [name, schema]))
  return {
    version: 1,
    routes: operations.map((operation) => {
      const { method, path, origin: _, ...contract } = operation
      // A route has changed when one of the types that it speaks of has.
      const spokenOf = namedSchemas(contract, schemas).map((name) => [name, schemas[name]])
      const content = canonicalJson([contract, spokenOf]) ?? ''
      return {
        key: formatOperationRef(method, pathShape(path)),
        fingerprint: fingerprint(content),
        method,
        path,
      }
    }),
    document,
  }
}

/** What the contract of an operation leaves open. */
export interface OpenParts {
  /** Fields and types that are open, or lead to such. */
  names: ReadonlySet<string>
  /** Something is open of what is sent with a request. */
  isAsked: boolean
  /** Something is open of what is answered. */
  isAnswered: boolean
}

/** The page keeps all code with the result. These are the most characters for one operation, and for all. */
const mostCode = { ofOne: 16_000, ofAll: 5_000_000 }

/** What a model may be asked about: operations whose code is there to be read, or those of them that are named. */
export function gapReviewsOf(
  { operations, components }: ScanProject,
  sourceOf: (reference: string, open: OpenParts, room: number) => string | undefined,
  wanted?: readonly string[],
): GapReview[] {
  const schemas = Object.fromEntries(components.map(({ name, schema }) => [name, schema]))
  const known = new ProposedSchemas(schemas)
  const openTypes = new Set(components.flatMap(({ name, schema }) => (known.saysAll(schema) ? [] : [name])))
  // A document may have other names for the variables of a path.
  const shapes = wanted?.map(pathShape)
  const isWanted = ({ method, path }: ScanOperation) =>
    !shapes || shapes.includes(pathShape(formatOperationRef(method, path)))
  // What leaves something open comes first: there the code is needed most.
  const asked = operations
    .filter(isWanted)
    .sort((one, other) => Number(other.gaps.length > 0) - Number(one.gaps.length > 0))
  let left = mostCode.ofAll
  return asked.flatMap((operation, at) => {
    const { method, path, gaps } = operation
    const reference = formatOperationRef(method, path)
    const places = openPlaces(toOperation(operation), schemas)
    // What errors say is no question.
    const responses = operation.responses.filter(({ statusCode }) => !/^[45]/.test(statusCode))
    const types = namedSchemas({ ...operation, responses }, schemas).filter((name) => openTypes.has(name))
    const open = [...places, ...gaps]
    const isOpen = (kind: RegExp) => open.length === 0 || open.some((one) => kind.test(one))
    // What one doesn't need is shared by those that follow.
    const room = Math.min(mostCode.ofOne, left / (asked.length - at))
    const openParts = {
      names: new Set([...fieldsOn(places), ...types]),
      isAsked: isOpen(/^(?:requestBody|body|query|header)/),
      isAnswered: isOpen(/^(?:response|sse)/),
    }
    const handlerSource = sourceOf(reference, openParts, room)
    if (!handlerSource) return []
    left -= handlerSource.length
    return [{ id: reference, method, path, gaps, request: { handlerSource, gaps, contract: operation } }]
  })
}
