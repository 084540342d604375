// @vitest-environment jsdom
import { cleanup, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test } from 'vitest'
import '../locales/i18n'
import { useDocumentStore } from './use-document-store'
import type { WorkspaceDocument } from './workspace-document'
import { WorkspaceDocumentSelect } from './workspace-document-select'

/**
 * The cast lets a fixture leave out required fields such as `dirty`.
 */
const document = (id: string, closed = false) =>
  ({ id, name: `${id}.yaml`, value: '', closed }) as WorkspaceDocument

// Only the rendered tree is removed. The store outlives a test, so each one sets `documents` and
// `activeId` itself.
afterEach(cleanup)

test('picks among the open documents', async () => {
  const chosen: string[] = []
  // `setState` merges, so the replaced `select` stays in the shared store for the next test too.
  useDocumentStore.setState({
    documents: [document('pets'), document('old', true), document('orders')],
    activeId: 'pets',
    select: async (id) => void chosen.push(id),
  })
  render(<WorkspaceDocumentSelect />)
  await userEvent.click(screen.getByRole('button', { name: 'pets.yaml' }))
  // The menu exists only after the click, hence the waiting query. Searching within it keeps the
  // button, which also reads `pets.yaml`, out of the matches.
  const menu = within(await screen.findByRole('menu'))
  expect(menu.getAllByRole('menuitemradio').map((item) => item.textContent)).toEqual([
    'pets.yaml',
    'orders.yaml',
  ])
  expect(menu.getByRole('menuitemradio', { checked: true }).textContent).toBe('pets.yaml')
  await userEvent.click(menu.getByText('orders.yaml'))
  expect(chosen).toEqual(['orders'])
})

test('is absent while nothing is open', () => {
  useDocumentStore.setState({ documents: [document('old', true)], activeId: null })
  // The component returns null, so not even a wrapper element is left.
  expect(render(<WorkspaceDocumentSelect />).container.innerHTML).toBe('')
})
