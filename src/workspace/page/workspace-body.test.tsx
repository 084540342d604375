// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter, useLocation } from 'react-router'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openConversation } from '../../assistant/live-conversation'
import { useWorkspaceTabs } from '../../debugger/tabs/use-workspace-tabs'
import { useDocumentStore } from '../../documents/use-document-store'
import { RouterAccess } from '../../platform/navigation'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { i18nReady } from '../../platform/texts-ready'
import type { SpecleafProps } from '../../reference'
import { WorkspaceBody } from './workspace-body'

const assistant = vi.hoisted(() => ({ begin: async () => {}, send: vi.fn(), applyPatch: vi.fn() }))
vi.mock('../../assistant/assistant', () => ({ createAssistant: () => assistant }))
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
        <RouterAccess />
        <Page />
      </MemoryRouter>,
    )
  })

beforeEach(async () => {
  await i18nReady
  vi.clearAllMocks()
  const shop = { id: 'shop', name: 'Shop', value: text, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
})
afterEach(cleanup)
// What waits to be stored goes out while there is a page.
afterAll(() => void window.dispatchEvent(new Event('pagehide')))

test('what another tool asks of the assistant brings the assistant to the front, and is sent once', async () => {
  await open('/docs')
  expect(useTroubleshootStore.getState().open).toBe(false)
  await act(async () => useTroubleshootStore.getState().requestTroubleshoot('Why does this fail?'))
  expect(screen.getByRole('status').textContent).toBe('/spec')
  expect(assistant.send.mock.calls).toEqual([['Why does this fail?']])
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
  const { stage } = openConversation('shop', 'shop')
  await act(async () => stage.setState({ proposalPreview: proposal }))
  expect(await screen.findByText('The proposal')).toBeTruthy()
  await userEvent.click(screen.getByRole('button', { name: 'Apply now' }))
  expect(assistant.applyPatch).toHaveBeenCalledWith('card 7')

  await userEvent.type(screen.getByRole('textbox'), ' Shorter names {Enter}')
  expect(assistant.send.mock.calls).toEqual([['Revise the proposal "Add orders": Shorter names']])
  expect(await screen.findByText('The document')).toBeTruthy()

  const diff = { cardId: 'card 7', summary: 'Add orders', base: '', result: text }
  await act(async () => stage.setState({ diffView: diff }))
  expect(screen.getByText('Changed: Add orders')).toBeTruthy()
  await act(async () => stage.openOperation({ path: '/pets', method: 'get' }))
  expect(screen.queryByText('Changed: Add orders')).toBeNull()
})
