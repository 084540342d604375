import { expect, test } from 'vitest'
import { i18n } from '../../locales/i18n'
import { firstRequestTab, requestTabKey, requestTabs, type TabsOfRequest } from './request-tabs'

const web = { localProcess: false, hasScripts: false }

test.each<[TabsOfRequest, string]>([
  [{ ...web, protocol: 'http' }, 'Params, Headers, Cookie, Body, Auth, Scripts, Settings'],
  [{ ...web, protocol: 'websocket' }, 'Params, Headers, Body, Auth, Settings'],
  [{ ...web, protocol: 'graphql' }, 'Query, Params, Headers, Cookie, Auth, Settings'],
  [
    { ...web, protocol: 'graphql', hasScripts: true },
    'Query, Params, Headers, Cookie, Auth, Scripts, Settings',
  ],
  [{ ...web, protocol: 'grpc' }, 'Message, Service definition, Metadata, Auth, Settings'],
  [{ ...web, protocol: 'mcp' }, 'Capabilities, Params, Headers, Auth, Settings'],
  [{ ...web, protocol: 'mcp', localProcess: true }, 'Capabilities, Settings'],
  [{ ...web, protocol: 'a2a' }, 'Protocol, Params, Headers, Cookie, Body, Auth, Scripts, Settings'],
  [
    { ...web, protocol: 'a2a', transportProtocol: 'grpc' },
    'Protocol, Params, Headers, Cookie, Body, Auth, Settings',
  ],
])('the tabs of %j', (request, expected) => {
  const tabs = requestTabs(request)
  expect(tabs.map((tab) => i18n.t(requestTabKey(tab, request.protocol))).join(', ')).toBe(expected)
  expect(tabs).toContain(firstRequestTab(request.protocol))
})
