// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createConversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf } from '../../chat/model/change-cards'
import type { ConversationTools } from '../turn/conversation-tools'
import { confirmTool } from './confirm-tool'

test('a tool runs once for a double click, and is asked about anew where it would do something else by now', async () => {
  const conversation = createConversation({ id: 'a', documentId: '', onRestored: async () => {} })
  await vi.waitFor(() => expect(conversation.store.getState().history).toBe('read'))
  const asked: ToolConfirmCard = {
    ...{ type: 'tool-confirm', cardId: 'card', confirmId: 'one', tool: 'rename', status: 'awaiting' },
    ...{ title: 'Rename the document', detail: 'Shop → Store' },
  }
  conversation.append('', [asked])
  const card = () => cardsOf(conversation.store.getState().messages, 'tool-confirm')[0]!
  let answer = (_: object) => {}
  const tools = {
    resolveConfirmation: vi.fn(() => new Promise((done) => (answer = done))),
    drainTrace: () => {},
  }
  const ask = vi.fn()
  const approve = () => confirmTool(conversation, tools as unknown as ConversationTools, card(), true, ask)

  const clicks = [approve(), approve()]
  expect(tools.resolveConfirmation).toHaveBeenCalledTimes(1)
  answer({ status: 'changed', question: { title: asked.title, detail: 'Bank → Store' } })
  await Promise.all(clicks)
  expect(card()).toMatchObject({ status: 'awaiting', detail: 'Bank → Store', isAskedAnew: true })
  // The second half of a slow double click is no answer to that.
  await approve()
  expect(tools.resolveConfirmation).toHaveBeenCalledTimes(1)
  expect(ask).not.toHaveBeenCalled()
})
