// @vitest-environment jsdom
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import type { DebugSession } from '../session/debug-session'
import { openDebugSession } from '../session/open-debug-session'
import { sessionKeyOf } from '../session/session-target'
import { activeTab } from '../tabs/open-tabs'
import { tabTarget } from '../tabs/tab-target'
import { tabsOf } from '../tabs/workspace-tabs'
import { pasteIntoAddress } from './paste-command'

/**
 * One server with a base path and two paths. Neither has a PUT, and the list has no DELETE, which
 * some cases use to get a new request.
 */
const document: OpenApiDocument = {
  openapi: '3.1.0',
  info: { title: 'Pets', version: '1' },
  servers: [{ url: 'https://pets.test/v1' }],
  paths: {
    '/pets': { get: {}, post: {} },
    '/pets/{petId}': { get: {}, delete: {} },
  },
}

// On the left the command, on the right the operation it must open, or new. With -d and no -X curl
// sends a POST, hence the second case. A local host matches without a base path, under /v1 and
// under /api/v2, but not under /shops.
test.each([
  ['curl https://pets.test/v1/pets?limit=2', 'GET /pets'],
  ["curl https://pets.test/v1/pets -d '{}'", 'POST /pets'],
  ['curl -X DELETE https://pets.test/v1/pets/7', 'DELETE /pets/{petId}'],
  ['curl http://localhost:3000/pets/7', 'GET /pets/{petId}'],
  ['curl http://localhost:3000/v1/pets/7', 'GET /pets/{petId}'],
  ['curl http://127.0.0.1:8080/api/v2/pets', 'GET /pets'],
  ['curl http://localhost:3000/shops/pets', 'new'],
  ['curl -X PUT https://pets.test/v1/pets/7', 'new'],
  ['curl -X DELETE https://pets.test/v1/pets/', 'new'],
  ['curl https://else.test/v1/pets', 'new'],
])('%s opens %s', (command, wanted) => {
  // Tabs are kept by document id, so an id for each command keeps the cases apart.
  const documentId = `paste-${command}`
  const here = { documentId, path: '/pets', method: 'get' }
  const live = openDebugSession(here, document)!
  const before = live.store.getState()
  const session = {
    ...live,
    key: sessionKeyOf(here),
    parsed: live.found.getState(),
    validServers: live.servers(),
  }
  expect(pasteIntoAddress(session as unknown as DebugSession, command)).toBe(true)

  const tab = activeTab(tabsOf(documentId).getState())!
  // With no tab in test mode in front, the request to look at is the one that was pasted into.
  const target = tab.mode === 'test' ? tabTarget(documentId, tab) : here
  const opened = openDebugSession(target, document)!.store.getState()
  const name = 'path' in target ? `${target.method.toUpperCase()} ${target.path}` : 'new'
  expect(name).toBe(wanted)
  // The address keeps its template, so pets/{petId} is turned into pets/7 before it is sought in
  // the command.
  expect(command).toContain(opened.url.replace('{petId}', '7'))
  // Compared by identity: a command that belongs elsewhere must not have written to the request it
  // was pasted into.
  if (wanted !== 'GET /pets') expect(live.store.getState()).toBe(before)
})

test('of several pasted commands each has its request, and the first is in front', () => {
  const documentId = 'paste-several'
  const here = { documentId, path: '/pets/{petId}', method: 'get' }
  const live = openDebugSession(here, document)!
  const session = {
    ...live,
    key: sessionKeyOf(here),
    parsed: live.found.getState(),
    validServers: live.servers(),
  }
  const open = tabsOf(documentId)
  // Three commands make four requests, as the last names two addresses. The first takes POST
  // /pets; the second finds that taken and gets a new request; the third, with ID filled in, is
  // pets/7 and goes into the request already open; the fourth fits no operation and gets a new
  // one.
  const script = `ID=7
    curl https://pets.test/v1/pets -d '{"id": 1}'
    curl https://pets.test/v1/pets -d '{"id": 2}'
    curl https://pets.test/v1/pets/$ID https://else.test/`
  expect(pasteIntoAddress(session as unknown as DebugSession, script)).toBe(true)

  const { tabs, activeId } = open.getState()
  const opened = tabs
    .slice(1)
    .map((tab) => openDebugSession(tabTarget(documentId, tab), document)!.store.getState())
  expect(opened.map(({ url, body }) => `${url} ${body}`)).toEqual([
    'https://pets.test/v1/pets {"id": 1}',
    'https://pets.test/v1/pets {"id": 2}',
    'https://else.test/ ',
  ])
  // Index 1 is the tab of the first command, though others were opened after it.
  expect(tabs.findIndex(({ id }) => id === activeId)).toBe(1)
  expect(live.store.getState().url).toBe('https://pets.test/v1/pets/{petId}')
})
