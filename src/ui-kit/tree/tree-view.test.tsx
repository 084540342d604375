// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import type { TreeNode } from '../../base/tree'
import { TreeView, type TreeViewHandle } from './tree-view'

// jsdom does no layout and lacks this method, so a call to it would throw.
Element.prototype.scrollIntoView = () => {}
// The ids used here hold only letters and spaces, so they can go into a quoted selector unchanged.
vi.stubGlobal('CSS', { escape: (text: string) => text })
afterEach(cleanup)

const leaf = (name: string) => ({ id: name, name })
/**
 * Nine nodes in three levels. Names serve as ids, so the expected lists below read like the tree.
 */
const nodes: TreeNode[] = [
  { ...leaf('pets'), children: [leaf('list pets'), leaf('add pet'), leaf('drop pet')] },
  { ...leaf('shops'), children: [{ ...leaf('stock'), children: [leaf('count stock')] }, leaf('close shop')] },
  leaf('health'),
]
/**
 * Lists only the rows that are drawn, in page order; nodes in a closed branch are missing from it.
 */
const rows = () => screen.queryAllByRole('treeitem').map((row) => row.dataset.nodeId)
const row = (id: string) => document.querySelector<HTMLElement>(`[data-node-id="${id}"]`)!
const focused = () => (document.activeElement as HTMLElement).dataset.nodeId
/**
 * Goes to whatever has the focus, so each press starts where the one before it ended.
 */
const press = (key: string, more = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more })
const roots = ['pets', 'shops', 'health']

test('keys go through a tree, and open, close and move the row that has the focus', () => {
  const onSelect = vi.fn()
  const onReorder = vi.fn()
  // Refuses 'list pets' as a target in any position, which blocks the step up that is tried below.
  const canDrop = (_: TreeNode, { id }: TreeNode) => id !== 'list pets'
  render(<TreeView {...{ nodes, onSelect, onReorder, canDrop }} draggable />)
  expect(rows()).toEqual(roots)
  row('shops').focus()
  // The first ArrowRight opens shops and keeps the focus, the second enters it. ArrowDown passes
  // over the closed stock's child, and ArrowLeft goes from a leaf to its parent.
  const went = ['ArrowRight', 'ArrowRight', 'ArrowDown', 'ArrowLeft', 'Home', 'End'].map((key) => {
    press(key)
    return focused()
  })
  expect(went).toEqual(['shops', 'stock', 'close shop', 'shops', 'pets', 'health'])
  press('Enter')
  // A single call shows that moving the focus alone selects nothing.
  expect(onSelect.mock.calls.flat()).toEqual([nodes[2]])
  row('shops').focus()
  press('ArrowLeft')
  expect(rows()).toEqual(roots)

  row('pets').focus()
  press('ArrowRight')
  row('add pet').focus()
  // Before the first nothing may stand.
  press('ArrowUp', { altKey: true })
  expect(onReorder).not.toHaveBeenCalled()
  // Now the neighbour is 'drop pet', which canDrop allows, so 'add pet' goes from 1 to 2.
  press('ArrowDown', { altKey: true })
  const [{ moved, parentId, fromIndex, toIndex }] = onReorder.mock.lastCall!
  expect([moved.id, parentId, fromIndex, toIndex]).toEqual(['add pet', 'pets', 1, 2])
})

test('a search shows what it finds, opens the first of it by Enter, and leaves the tree as it was', async () => {
  const onSelect = vi.fn()
  render(
    <TreeView nodes={nodes} onSelect={onSelect} defaultExpandedIds={['pets']} searchable showExpandAll />,
  )
  const before = rows()
  const field = screen.getByLabelText('Search tree')
  const search = (value: string) => fireEvent.change(field, { target: { value } })
  search('stock')
  // Shops matches nothing itself but stays as the parent of a match, while the expanded pets
  // disappears. The rows don't change at once, hence the wait.
  await waitFor(() => expect(rows()).toEqual(['shops', 'stock', 'count stock']))
  fireEvent.keyDown(field, { key: 'Enter' })
  // Both stock and 'count stock' match, and Enter is expected to select the leaf. Only the id is
  // compared, not the identity of the node.
  await waitFor(() => expect(onSelect.mock.calls.flat()).toMatchObject([{ id: 'count stock' }]))
  fireEvent.keyDown(field, { key: 'ArrowDown' })
  await waitFor(() => expect(focused()).toBe('count stock'))
  search('nothing')
  await screen.findByText('No matching results')
  search('')
  // Shops was opened by the search alone, so it has to be closed again, and pets open as before.
  await waitFor(() => expect(rows()).toEqual(before))

  fireEvent.click(screen.getByLabelText('Expand all'))
  expect(rows()).toHaveLength(9)
  fireEvent.click(screen.getByLabelText('Collapse all'))
  expect(rows()).toEqual(roots)
})

test('a menu is about the row that it was opened for, and what can’t be taken back asks first', () => {
  // Keeps the order of all actions, those from the menu and those from the suffix buttons.
  const asked: string[] = []
  const item = (label: string) => ({
    label,
    onClick: ({ id }: TreeNode) => void asked.push(`${label} ${id}`),
  })
  const contextMenuItems = () => [item('Rename'), { ...item('Delete'), confirm: true }]
  const onSelect = vi.fn()
  const tree: { current: TreeViewHandle | null } = { current: null }
  render(
    <TreeView
      {...{ nodes, contextMenuItems, onSelect }}
      ref={tree}
      renderSuffix={({ node: { id } }) => (
        <button type="button" onClick={() => asked.push(`run ${id}`)}>{`Run ${id}`}</button>
      )}
    />,
  )
  fireEvent.click(screen.getByText('Run pets'))
  // A click on a host's button within a row must not open the branch as well.
  expect(rows()).toEqual(roots)
  fireEvent.click(row('health'))
  expect(tree.current!.getSelectedNode()).toBe(nodes[2])
  fireEvent.contextMenu(row('shops'))
  // The next menu takes the place of the one before.
  fireEvent.pointerDown(row('pets'))
  fireEvent.contextMenu(row('pets'))
  fireEvent.click(screen.getByText('Delete'))
  // The first click on Delete has only turned its label into the question.
  expect(asked).toEqual(['run pets'])
  fireEvent.click(screen.getByText('Confirm?'))
  row('shops').focus()
  // Shift+F10 is the usual keyboard way to a context menu, and here it acts on the focused row.
  press('F10', { shiftKey: true })
  fireEvent.click(screen.getByText('Rename'))
  expect(asked).toEqual(['run pets', 'Delete pets', 'Rename shops'])
  expect(screen.queryByRole('menu')).toBeNull()
  // The one call comes from the click on health; neither the suffix button nor the menus selected
  // a row.
  expect(onSelect).toHaveBeenCalledTimes(1)

  // The handle is called outside any React event, so act makes its updates take effect before the
  // checks. The node lies two closed branches down, and its row has to be drawn before it can take
  // the focus.
  act(() => void tree.current!.locateNode(({ id }) => id === 'count stock', true))
  expect([focused(), tree.current!.getSelectedNode()?.id]).toEqual(['count stock', 'count stock'])
})
