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

const document: OpenApiDocument = {
  openapi: '3.1.0',
  info: { title: 'Pets', version: '1' },
  servers: [{ url: 'https://pets.test/v1' }],
  paths: {
    '/pets': { get: {}, post: {} },
    '/pets/{petId}': { get: {}, delete: {} },
  },
}

test.each([
  ['curl https://pets.test/v1/pets?limit=2', 'GET /pets'],
  ["curl https://pets.test/v1/pets -d '{}'", 'POST /pets'],
  ['curl -X DELETE https://pets.test/v1/pets/7', 'DELETE /pets/{petId}'],
  ['curl http://localhost:3000/pets/7', 'GET /pets/{petId}'],
  ['curl -X PUT https://pets.test/v1/pets/7', 'new'],
  ['curl https://else.test/v1/pets', 'new'],
])('%s opens %s', (command, wanted) => {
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
  const target = tab.mode === 'test' ? tabTarget(documentId, tab) : here
  const opened = openDebugSession(target, document)!.store.getState()
  const name = 'path' in target ? `${target.method.toUpperCase()} ${target.path}` : 'new'
  expect(name).toBe(wanted)
  expect(command).toContain(opened.url.replace('{petId}', '7'))
  if (wanted !== 'GET /pets') expect(live.store.getState()).toBe(before)
})
