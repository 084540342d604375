// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { findCurrentNode } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { tabActions, tabsOf } from '../tabs/workspace-tabs'
import OperationEditor from './operation-editor'
import type UpdateSpecDialog from './update-spec-dialog'

// The dialog is reduced to a button that saves at once under a new path, so the test covers what
// the editor does around it.
vi.mock('./update-spec-dialog', () => ({
  default: ({ onSave }: Parameters<typeof UpdateSpecDialog>[0]) => (
    <button type="button" onClick={() => onSave({ summary: 'All' }, { path: '/animals', method: 'get' })}>
      Save
    </button>
  ),
}))

test('an operation that gets another address stays open where it is tested', async () => {
  await i18nReady
  const value = 'openapi: 3.2.0\npaths: {/pets: {get: {summary: List}}}\n'
  const shop = { id: 'd', name: 'Shop', value, path: '/a.yaml', hash: null, dirty: false, closed: false }
  // `save` is replaced by one that reports success, since tabs move only after a successful save.
  useDocumentStore.setState({ documents: [shop], activeId: 'd', ready: true, save: async () => true })
  const place = { path: '/pets', method: 'get' }
  // The tab has to be open before saving: retargeting changes existing tabs and opens none. `true`
  // makes it a lasting tab instead of a preview.
  tabActions('d').openNode(findCurrentNode(place)!, 'test', true)
  render(<OperationEditor edited={{ documentId: 'd', ...place }} onClose={() => {}} />)
  fireEvent.click(screen.getByRole('button', { name: 'Save' }))
  // The overview has no node and adds nothing here, so one path means one operation tab.
  const open = () =>
    tabsOf('d')
      .getState()
      .tabs.flatMap(({ node }) => node?.metadata?.path ?? [])
  // The click does not wait for the save, so the tab moves some time later.
  await vi.waitFor(() => expect(open()).toEqual(['/animals']))
})
