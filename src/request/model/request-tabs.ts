import type { Protocol } from '../../openapi/operation-protocol'

export type RequestTab =
  'Params' | 'Headers' | 'Cookies' | 'Body' | 'Auth' | 'Scripts' | 'Settings' | 'Protocol'

export interface TabsOfRequest {
  protocol: Protocol
  /** What the request really travels over, when that is another one. */
  transportProtocol?: Protocol
  /** It goes to a program on this machine, and needs no address. */
  localProcess: boolean
  hasScripts: boolean
}

export function requestTabs({
  protocol,
  transportProtocol = protocol,
  localProcess,
  hasScripts,
}: TabsOfRequest): RequestTab[] {
  const is = (...protocols: Protocol[]) => protocols.includes(protocol)
  const runsScripts =
    ['http', 'sse', 'a2a'].includes(transportProtocol) || (protocol === 'graphql' && hasScripts)
  const tabs: [RequestTab, boolean][] = [
    ['Body', is('grpc')],
    ['Protocol', is('grpc', 'graphql', 'mcp', 'a2a')],
    ['Params', !localProcess && !is('grpc')],
    ['Headers', !localProcess],
    ['Cookies', !localProcess && is('http', 'sse', 'graphql', 'a2a')],
    ['Body', is('http', 'sse', 'websocket', 'a2a')],
    ['Auth', !localProcess],
    ['Scripts', runsScripts],
    ['Settings', true],
  ]
  return tabs.filter(([, isShown]) => isShown).map(([tab]) => tab)
}

export function firstRequestTab(protocol: Protocol): RequestTab {
  if (protocol === 'grpc' || protocol === 'websocket') return 'Body'
  return ['graphql', 'mcp', 'a2a'].includes(protocol) ? 'Protocol' : 'Params'
}

const protocolTabKeys: Partial<Record<Protocol, string>> = {
  a2a: 'a2a.tabProtocol',
  grpc: 'debug.tabServiceDefinition',
  mcp: 'debug.tabCapabilities',
}

/** The text that names a tab. */
export function requestTabKey(tab: RequestTab, protocol: Protocol): string {
  if (tab === 'Protocol') return protocolTabKeys[protocol] ?? 'debug.tabQuery'
  if (protocol === 'grpc' && tab === 'Headers') return 'debug.tabMetadata'
  if (protocol === 'grpc' && tab === 'Body') return 'debug.tabMessage'
  return `debug.tab${tab}`
}
