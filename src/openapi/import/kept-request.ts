import type { EndpointLocation } from '../move-operation'
import type { PlacedRequest } from './placed-request'
import type { SourceRequest } from './source-api'

/** A request as its owner has saved it, and the operation that it became part of. */
export interface KeptRequest extends EndpointLocation {
  /** As people know it. */
  label: string
  source: Omit<SourceRequest, 'responses'>
}

export const keptRequest = (
  place: EndpointLocation,
  {
    label,
    method,
    url,
    pathValues,
    query,
    querystring,
    headers,
    body,
    auth,
    scripts,
    settings,
  }: PlacedRequest,
): KeptRequest => ({
  ...place,
  label,
  source: { method, url, pathValues, query, querystring, headers, body, auth, scripts, settings },
})
