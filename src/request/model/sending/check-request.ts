import { AuthCapabilityTable } from '../auth/capability-table'
import { hasScripts } from '../has-scripts'
import { requestError } from '../request-error'
import { isLocalProcess, isSessionProtocol, type RequestContext } from './request-context'

/** Fails for what the protocol, or a browser tab, can never send. */
export function checkRequest(context: RequestContext): void {
  const { request, protocol, auth, onDesktop, t } = context
  if (!onDesktop && (protocol === 'grpc' || protocol === 'mcp')) {
    const name = protocol.toUpperCase()
    throw requestError('desktop_required', t('debug.errors.desktopProtocol', { protocol: name }))
  }
  const { service, method } = request.protocolConfig
  if (protocol === 'grpc' && !(service && method)) {
    throw requestError('invalid_request', t('debug.errors.chooseGrpcMethod'))
  }
  if (!isLocalProcess(context)) {
    const refuse = (type: string) =>
      requestError('invalid_request', t('auth.unsupported', { type, protocol }))
    const capability = AuthCapabilityTable.find(({ type }) => type === auth.type)
    if (!capability?.protocols.includes(protocol)) throw refuse(auth.type)
    const goesIntoQuery = auth.type === 'oauth2' && auth.parameters?.addTokenTo === 'queryParams'
    if (goesIntoQuery && isSessionProtocol(protocol)) throw refuse('OAuth 2.0 (query)')
  }
  if (!hasScripts(request.scripts)) return
  if (protocol === 'graphql') {
    throw requestError('invalid_request', t('debug.errors.graphqlScriptsUnsupported'))
  }
  if (!onDesktop) throw requestError('desktop_required', t('debug.errors.postmanScripts'))
}
