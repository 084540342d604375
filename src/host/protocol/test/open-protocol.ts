import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import type { CredentialHome } from '../../../request/model/credentials/credential-home'
import type { Routed } from '../../../request/model/transport-options'
import { serveSessions } from '../../sessions/serve-sessions'
import { serveSettings } from '../../settings/serve-settings'
import { hostForTests, windowOf } from '../../test/host-for-tests'
import type { RequestEngine } from '../request-engine'
import { serveProtocol } from '../serve-protocol'

export type SentOptions = Partial<Routed<ProtocolSendOptions>>

/** Of a document with this id, whose credentials belong nowhere yet. */
export const homeFor = (documentId: string, more: Partial<CredentialHome> = {}): CredentialHome => ({
  documentId,
  name: documentId,
  origins: [],
  environments: [],
  secrets: [],
  keys: [],
  foreign: [],
  ...more,
})

/** A host that sends requests; `send` asks as the page does, after the settings have got their `network`. */
export function openProtocol(engine: RequestEngine) {
  const tools = hostForTests()
  serveProtocol(tools.host, engine)
  serveSessions(tools.host)
  serveSettings(tools.host)
  const window = windowOf(tools.host)
  const send = (url: string, { network, ...options }: SentOptions = {}) => {
    if (network) tools.route(network)
    const { origin, pathname } = new URL(url)
    return window.ask('protocol:send', {
      spec: {},
      sessionId: 'one',
      serverUrl: origin,
      target: { path: pathname, method: 'GET' },
      ...options,
    })
  }
  return { ...tools, ...window, send }
}
