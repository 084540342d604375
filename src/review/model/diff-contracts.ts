/*
 * Compares two OpenAPI documents and lists what changed for callers, each message marked as
 * breaking or not. Operations are matched by method and path; one that is in both has its
 * parameters, request body and success responses compared in turn. Schemas and bodies are resolved
 * against the document they come from, so an unchanged reference still reveals a change in what it
 * points to.
 */
import { recordOf, textOf } from '../../base/record'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { operationParameters, operationsOf, type PlacedOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'

export interface BreakingChange {
  breaking: boolean
  message: string
}

const breaks = (message: string): BreakingChange => ({ breaking: true, message })
/** What the callers of an API have to know of its new document. */
export function diffContracts(before: OpenApiDocument, after: OpenApiDocument): BreakingChange[] {
  const [old, now] = [before, after].map(
    (document) =>
      new Map(operationsOf(document).map((found) => [`${found.method.toUpperCase()} ${found.path}`, found])),
  ) as [Operations, Operations]
  // The merged map holds old operations first and new ones behind them. Grouping by path brings
  // those of one path together again, so a POST added to /pets is reported next to its GET.
  const names = groupBy(new Map([...old, ...now]).entries(), ([, { path }]) => path)
  return [...names.values()].flat().flatMap(([name]) => {
    const [was, is] = [old.get(name), now.get(name)]
    if (!is) return [breaks(`Operation ${name} was removed.`)]
    if (!was) return [{ breaking: false, message: `Operation ${name} was added.` }]
    return [
      ...parameterChanges(parametersOf(was, before), parametersOf(is, after)),
      ...(!needsBody(was, before) && needsBody(is, after) ? [breaks('Request body became required.')] : []),
      ...responseChanges(was.operation, is.operation),
    ]
  })
}

type Operations = Map<string, PlacedOperation>
type KnownParameter = ReturnType<typeof parametersOf>[number]

const parametersOf = (found: PlacedOperation, document: OpenApiDocument) =>
  operationParameters(document, found).map((parameter) => ({
    name: textOf(parameter.name),
    place: textOf(parameter.in),
    required: parameter.required === true,
    type: recordOf(dereference(parameter.schema, document)).type,
  }))

function parameterChanges(old: KnownParameter[], now: KnownParameter[]): BreakingChange[] {
  // Name and place together identify a parameter: one that moves from query to header counts as
  // removed, and as added if it is required there.
  const same = (a: KnownParameter, list: KnownParameter[]) =>
    list.find(({ name, place }) => name === a.name && place === a.place)
  const changed = old.flatMap((parameter) => {
    const { name, place, required, type } = parameter
    const next = same(parameter, now)
    if (!next) return [breaks(`Parameter ${name} (${place}) was removed.`)]
    // A type may be a list, hence the comparison as JSON. Where either side has no type, nothing
    // is reported.
    const isOther = type && next.type && JSON.stringify(type) !== JSON.stringify(next.type)
    return [
      ...(!required && next.required ? [breaks(`Parameter ${name} became required.`)] : []),
      ...(isOther ? [breaks(`Parameter ${name} type changed from ${type} to ${next.type}.`)] : []),
    ]
  })
  const added = now.filter((parameter) => parameter.required && !same(parameter, old))
  return [...changed, ...added.map(({ name }) => breaks(`Required parameter ${name} was added.`))]
}

const needsBody = ({ operation }: PlacedOperation, document: OpenApiDocument): boolean =>
  recordOf(dereference(operation.requestBody, document)).required === true

function responseChanges(was: Operation, is: Operation): BreakingChange[] {
  const codes = ({ responses }: Operation) =>
    Object.keys(recordOf(responses)).filter((code) => /^2\d\d$/.test(code))
  // Codes such as 404 or default are left out, and a success code that is only in the new document
  // is not reported.
  const left = new Set(codes(is))
  return codes(was).flatMap((code) =>
    left.has(code) ? [] : [breaks(`Success response ${code} was removed.`)],
  )
}
