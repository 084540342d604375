import type { EndpointLocation } from '../move-operation'
import { switchedOff } from './build-parameters'
import type { FoundParameter, PlacedRequest } from './placed-request'
import { readLooseJson } from './read-json'
import type { SourceScripts } from './source-api'
import type { Warnings } from './warnings'

/** What the document doesn't tell of the request that an operation is sent as. */
export interface KeptRequest extends EndpointLocation {
  scripts?: SourceScripts
  /** Parameters with the values that they would have. */
  switchedOff?: Pick<FoundParameter, 'in' | 'name' | 'value'>[]
  /** With variables in the place of numbers and other values, which no example can have. */
  body?: string
}

/** The examples of an operation are those of its first request, and so is the rest. */
export function keptRequest(
  place: EndpointLocation,
  group: readonly PlacedRequest[],
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): KeptRequest | undefined {
  const [first] = group as [PlacedRequest]
  // Those are sent without scripts.
  const isGraphql = group.some(({ body }) => body?.kind === 'graphql')
  const scripts = isGraphql ? undefined : first.scripts
  for (const request of group) {
    const isKept = scripts !== undefined && request === first
    if (request.scripts) warnings.add('Scripts are not part of a document', request.label, isKept)
  }
  const off = switchedOff(first, place.path, variables)
  const text = first.body?.kind === 'text' ? first.body.text : ''
  const body = readLooseJson(text)?.hasPlaces ? text : undefined
  if (!scripts && off.length === 0 && body === undefined) return undefined
  return {
    ...place,
    ...(scripts && { scripts }),
    ...(off.length > 0 && { switchedOff: off }),
    ...(body !== undefined && { body }),
  }
}
