import { connectionOf } from './prepare-request'
import type { PreparedRequest } from './prepared-request'
import { withQuery } from './request-address'
import { filledIn, type RequestContext } from './request-context'
import { withoutHeaders } from './request-headers'

/** Where a server is asked what it offers, and as whom: a token goes where its owner wants it, whatever else is typed. */
export function discoveryConnection(context: RequestContext): Pick<PreparedRequest, 'url' | 'headers'> {
  const { auth, protocol } = context
  if (auth.type !== 'oauth2') return connectionOf(context)
  const { parameters = {}, oauth2Token } = auth
  const token = String(parameters.accessToken ?? oauth2Token?.accessToken ?? '')
  if (!token) throw new Error('Select an OAuth access token before discovery.')
  const fill = (text: string) => filledIn(text, context)
  const { url, headers } = connectionOf({ ...context, auth: { type: 'none' } })
  if (parameters.addTokenTo !== 'queryParams') {
    const prefix = String(parameters.headerPrefix || oauth2Token?.tokenType || 'Bearer')
    const Authorization = `${fill(prefix)} ${fill(token)}`
    return { url, headers: { ...withoutHeaders(headers, 'authorization'), Authorization } }
  }
  if (protocol === 'grpc') throw new Error('gRPC OAuth tokens must use metadata headers.')
  return { url: withQuery(url, { access_token: fill(token) }), headers }
}
