import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import { serveSettings } from '../../settings/serve-settings'
import { hostForTests } from '../../test/host-for-tests'
import { serveProtocol } from '../serve-protocol'
import { engineForTests } from './engine-for-tests'

/** A host that sends requests; `send` asks as the page does. */
export function openProtocol() {
  const tools = hostForTests()
  serveProtocol(tools.host, engineForTests())
  serveSettings(tools.host)
  const send = (url: string, options: Partial<ProtocolSendOptions> = {}) => {
    const { origin, pathname } = new URL(url)
    return tools.ask('protocol:send', {
      spec: {},
      sessionId: 'one',
      serverUrl: origin,
      target: { path: pathname, method: 'GET' },
      ...options,
    })
  }
  return { ...tools, send }
}
