import { emptyAuthField } from '../auth/auth-fields'
import { authFieldLabelKey } from '../auth/auth-text-keys'
import { AuthCapabilityTable } from '../auth/capability-table'
import { hasScripts } from '../has-scripts'
import { heldBack, requestError } from '../request-error'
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
    const empty = emptyAuthField(auth, capability)
    if (empty && !context.isAsItIs) {
      const isKey = auth.type === 'apikey' && empty === 'value'
      const field = isKey ? auth.key : t(authFieldLabelKey(auth.type, empty))
      // What needs no signature, a server can judge as it is.
      const fail = capability.requiresDesktop ? requestError : heldBack
      throw fail('sign_in', t('auth.oauth2.fieldRequired', { field }))
    }
    const lost = Object.values(auth.keys ?? {}).find(({ value, forgotten }) => !value && forgotten?.length)
    if (lost && !context.isAsItIs) {
      throw heldBack('sign_in', t('auth.oauth2.fieldRequired', { field: lost.key }))
    }
    const goesIntoQuery = auth.type === 'oauth2' && auth.parameters?.addTokenTo === 'queryParams'
    if (goesIntoQuery && isSessionProtocol(protocol)) throw refuse('OAuth 2.0 (query)')
  }
  if (!hasScripts(request.scripts)) return
  if (protocol === 'graphql') {
    throw requestError('invalid_request', t('debug.errors.graphqlScriptsUnsupported'))
  }
  if (!onDesktop) throw requestError('desktop_required', t('debug.errors.postmanScripts'))
}
