// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter, useLocation } from 'react-router'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiChatHostOptions } from '../../assistant/use-ai-chat-host'
import { fingerprint } from '../../base/fingerprint'
import { deleteChatSession, getCachedChatSession, storeChatSession } from '../../chat/chat-sessions'
import type { ChatSession } from '../../chat/model/chat-session'
import { useWorkspaceTabs } from '../../debugger/tabs/use-workspace-tabs'
import { useDocumentStore } from '../../documents/use-document-store'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { i18nReady } from '../../platform/texts-ready'
import type { SpecleafProps } from '../../reference'
import { WorkspaceBody } from './workspace-body'

const assistant = vi.hoisted(() => ({
  options: undefined as unknown as AiChatHostOptions,
  loadCapabilities: vi.fn(async () => {}),
  restoreDiffs: vi.fn(),
  handleChatSend: vi.fn(),
  handleApplyPatch: vi.fn(),
}))
vi.mock('../../assistant/use-ai-chat-host', async (load) => {
  const { useAiChatHost } = await load<typeof import('../../assistant/use-ai-chat-host')>()
  return {
    useAiChatHost(options: AiChatHostOptions) {
      assistant.options = options
      return { ...useAiChatHost(options), ...assistant }
    },
  }
})
// A page without a layout can show none of these.
vi.mock('../../debugger/explorer/request-explorer', () => ({ RequestExplorer: () => null }))
vi.mock('../../editor', () => ({
  OpenApiSchemaEditor: () => null,
  PatchDiffPane: ({ summary }: { summary: string }) => <p>Changed: {summary}</p>,
}))
vi.mock('../../reference/translated/localized-specleaf', () => ({
  LocalizedSpecleaf: ({ input }: SpecleafProps) => (
    <pre>{typeof input === 'string' ? input : 'The document'}</pre>
  ),
}))

const text = 'openapi: 3.2.0\npaths: {/pets: {get: {summary: List}}}\n'

function Page() {
  const { pathname } = useLocation()
  const mode = pathname.slice(1)
  const tabs = useWorkspaceTabs('shop', mode)
  return (
    <>
      <output>{pathname}</output>
      <WorkspaceBody
        {...{ mode, tabs }}
        documentId="shop"
        conversationId="shop"
        collapseButton={null}
        onDelete={() => {}}
      />
    </>
  )
}
const open = (path = '/spec') =>
  act(async () => {
    render(
      <MemoryRouter initialEntries={[path]}>
        <Page />
      </MemoryRouter>,
    )
  })

beforeEach(async () => {
  await i18nReady
  vi.clearAllMocks()
  deleteChatSession('shop')
  const shop = { id: 'shop', name: 'Shop', value: text, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
})
afterEach(cleanup)
// What waits to be stored goes out while there is a page.
afterAll(() => void window.dispatchEvent(new Event('pagehide')))

test('a new conversation begins with a greeting, which alone is not stored', async () => {
  await open()
  const { session } = assistant.options
  expect(assistant.loadCapabilities).toHaveBeenCalledExactlyOnceWith('mount')
  expect(session.initializing).toBe(false)
  expect(session.chatMessages).toMatchObject([{ role: 'assistant', greetingKey: 'workspace.welcomeReady' }])
  expect(getCachedChatSession('shop')).toBeNull()

  await act(async () => session.appendAssistantCard('Done', []))
  expect(getCachedChatSession('shop')).toMatchObject({
    messages: [{}, { content: 'Done' }],
    specVersion: 0,
    specFingerprint: fingerprint(text),
  })
})

test('a stored conversation comes back with its task and the changes that it has made', async () => {
  const revision = { revisionId: 'r1', version: 3, timestamp: 1, kind: 'apply' as const, cardId: 'card 7' }
  const stored: Omit<ChatSession, 'updatedAt'> = {
    messages: [{ id: 'm1', role: 'user', content: 'Add pets', timestamp: 1 }],
    memory: { summary: 'Pets', turns: [] },
    workingTask: { id: 't1', type: 'api-design', mode: 'guided', intent: 'Add pets', specFingerprint: '' },
    specVersion: 3,
    specFingerprint: fingerprint('another text'),
    revisions: [{ ...revision, snapshot: text, beforeSnapshot: '' }],
  }
  storeChatSession('shop', stored)
  const before = getCachedChatSession('shop')
  await open()
  const { session, revision: state } = assistant.options
  expect(session).toMatchObject({
    chatMessages: stored.messages,
    workingTask: stored.workingTask,
    memoryRef: { current: { summary: 'Pets' } },
  })
  expect(state.specRevision).toEqual({ version: 4, fingerprint: fingerprint(text) })
  expect(assistant.restoreDiffs.mock.calls[0]![0].get('card 7')).toMatchObject({ base: '', result: text })
  expect(assistant.loadCapabilities).not.toHaveBeenCalled()
  expect(getCachedChatSession('shop')).toBe(before)
})

test('what another tool asks of the assistant brings the assistant to the front, and is sent once', async () => {
  await open('/docs')
  expect(useTroubleshootStore.getState().open).toBe(false)
  await act(async () => useTroubleshootStore.getState().requestTroubleshoot('Why does this fail?'))
  expect(screen.getByRole('status').textContent).toBe('/spec')
  expect(assistant.handleChatSend.mock.calls).toEqual([['Why does this fail?']])
  expect(useTroubleshootStore.getState()).toMatchObject({ open: true, prompt: null })
})

test('a proposal is shown beside the conversation, applied or sent back with a wish', async () => {
  await open()
  const proposal = {
    cardId: 'card 7',
    summary: 'Add orders',
    yaml: 'The proposal',
    affectedRefs: ['POST /orders'],
  }
  const show = () => act(async () => assistant.options.preview.setProposalPreview(proposal))
  await show()
  expect(await screen.findByText('The proposal')).toBeTruthy()
  await userEvent.click(screen.getByRole('button', { name: 'Apply now' }))
  expect(assistant.handleApplyPatch).toHaveBeenCalledWith('card 7')

  await userEvent.type(screen.getByRole('textbox'), ' Shorter names {Enter}')
  expect(assistant.handleChatSend.mock.calls).toEqual([['Revise the proposal "Add orders": Shorter names']])
  expect(await screen.findByText('The document')).toBeTruthy()

  const diff = { cardId: 'card 7', summary: 'Add orders', base: '', result: text }
  await act(async () => assistant.options.preview.setDiffView(diff))
  expect(screen.getByText('Changed: Add orders')).toBeTruthy()
  await act(async () => assistant.options.preview.openOperation({ path: '/pets', method: 'get' }))
  expect(screen.queryByText('Changed: Add orders')).toBeNull()
})
