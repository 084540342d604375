// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { type Conversation, createConversation } from '../../chat/conversation/conversation'
import { importOf } from './pasted-import'

const isImport = (text: string) => importOf({} as Conversation, text) !== undefined

test.each([
  'curl https://shop.test/users/42',
  '$ curl -s localhost:3000/users | jq .',
  '```\ncurl https://shop.test/users\n```',
  "```bash\ncd shop && curl -X POST 'https://shop.test/users' \\\n  -H 'Content-Type: application/json' \\\n  -d '{\"name\": \"What is wrong?\"}'\n```",
  '# Users\nTOKEN=abc\ncurl -H "Authorization: Bearer $TOKEN" https://shop.test/users\n\n# Orders\ncurl https://shop.test/orders',
  'C:\\> curl.exe -d "{""a"": 1}" https://shop.test/users',
])('is imported: %s', (text) => expect(isImport(text)).toBe(true))

test.each([
  'curl https://shop.test/users fails with 401, what is wrong?',
  'curl -H "X: 1" https://shop.test/users\nfails with 401, what is wrong?',
  'Why does this fail?\n```\ncurl https://shop.test/users\n```',
  "What's wrong with curl https://shop.test/users",
  'curl: (7) Failed to connect to localhost port 3000',
  'curl fails with 401, why?',
])('is a question: %s', (text) => expect(isImport(text)).toBe(false))

test('an import that was stopped, or whose conversation was cleared, proposes nothing', async () => {
  const conversation = createConversation({ id: 'a', documentId: '', onRestored: async () => {} })
  const { store } = conversation
  await vi.waitFor(() => expect(store.getState().history).toBe('read'))
  let answer = (_: object) => {}
  const convert = () => new Promise((done) => (answer = done))
  window.importApi = { convert } as unknown as typeof window.importApi
  for (const end of [conversation.stop, conversation.clear]) {
    importOf(conversation, 'curl https://shop.test/users')!()
    await end()
    answer({ success: true, document: { openapi: '3.2.0', paths: { '/users': { get: {} } } }, warnings: [] })
    await vi.waitFor(() => expect(store.getState().running).toEqual([]))
    expect(store.getState().pendingPatches.size).toBe(0)
  }
})
