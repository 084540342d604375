import type { Parameter } from '../../openapi/document'
import { parameterKey } from '../../openapi/reading/operations'
import { sameValue } from '../../openapi/text/same-value'

/** What a document says of a request, as far as the request follows it: the rest is the user's own. */
export interface DocumentedRequest {
  summary: string
  method: string
  body: string
  bodyType: string
  parameters: Parameter[]
}

const isSame = (a: unknown, b: unknown) => sameValue(a, b, false)

/**
 * An edited request after its document has changed: what nobody has edited is what the document says now.
 *
 * @param before what the document said when the request was edited or saved; requests saved long ago don't tell
 */
export function followDocument(
  edited: Partial<DocumentedRequest>,
  before: Partial<DocumentedRequest> | undefined,
  now: DocumentedRequest,
): DocumentedRequest {
  const { summary, method, body, bodyType, parameters } = edited
  const isOwn = (name: 'summary' | 'method') => edited[name] !== undefined && edited[name] !== before?.[name]
  // A text means nothing without its type.
  const hasOwnBody = body !== undefined && !(body === before?.body && bodyType === before.bodyType)
  return {
    summary: isOwn('summary') ? summary! : now.summary,
    method: isOwn('method') ? method! : now.method,
    body: hasOwnBody ? body : now.body,
    bodyType: hasOwnBody ? (bodyType ?? now.bodyType) : now.bodyType,
    parameters: parameters ? mergeParameters(parameters, before?.parameters, now.parameters) : now.parameters,
  }
}

/** By place and name: who adds, changes or removes one parameter has nothing against what others do to the rest. */
export function mergeParameters(
  edited: readonly Parameter[],
  before: readonly Parameter[] | undefined,
  now: readonly Parameter[],
): Parameter[] {
  const find = (list: readonly Parameter[] | undefined, wanted: Parameter) =>
    list?.find((parameter) => parameterKey(parameter) === parameterKey(wanted))
  const kept = edited.flatMap((parameter) => {
    const theirs = find(now, parameter)
    const isUntouched = isSame(parameter, find(before, parameter))
    if (!isUntouched) return [parameter]
    return theirs ? [theirs] : []
  })
  const added = now.filter((parameter) => !find(edited, parameter) && !find(before, parameter))
  return [...kept, ...added]
}
