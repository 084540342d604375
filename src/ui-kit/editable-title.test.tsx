// @vitest-environment jsdom

import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HeldEdit } from '../base/held-edits'
import { i18n } from '../locales/i18n'
import { ConfirmActionDialog } from './confirm-action-dialog'
import { EditableTitle } from './editable-title'
import { useTreeLabels } from './tree/use-tree-labels'

// On a busy machine the typing pauses in the middle of a word.
beforeEach(() => void vi.spyOn(HeldEdit.prototype, 'hold').mockReturnValue())
// Leftover markup would give later queries double matches and spoil the last test, which parses
// the text of the whole body.
afterEach(cleanup)

// Each row holds the keys, a text pasted before them, and the names to be reported. The field
// opens with everything selected, so `Shop` replaces `Pets` and a single Backspace empties it; an
// empty name is not reported, nor is one given up with Escape.
test.each([
  ['{Enter}', 'Shop', ['Shop']],
  ['  Shop {Enter}', undefined, ['Shop']],
  ['{Backspace}{Enter}', undefined, []],
  ['Shop{Tab}', undefined, ['Shop']],
  ['Shop{Escape}', undefined, []],
])('typing %j into a title', async (keys, pasted, reported) => {
  const onChange = vi.fn()
  render(<EditableTitle value="Pets" onChange={onChange} />)
  await userEvent.click(screen.getByTitle('Rename document display name'))
  if (pasted) await userEvent.paste(pasted)
  await userEvent.keyboard(keys)
  // The whole list is compared, so a name reported twice, once by the key and once by the blur,
  // would fail too.
  expect(onChange.mock.calls.flat()).toEqual(reported)

  // The caller never took the new name over, so the field must start from `Pets` again and not
  // from what was typed.
  await userEvent.click(screen.getByRole('button', { name: 'Pets' }))
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('Pets')
})

test('Enter that ends a composition does not end the editing', async () => {
  render(<EditableTitle value="Pets" onChange={() => {}} label="Name" />)
  await userEvent.click(screen.getByTitle('Name'))
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'Enter', isComposing: true })
  expect(screen.getByLabelText('Name')).toBe(document.activeElement)
})

test('a confirmation begins on Cancel and waits for its caller to close it', async () => {
  // Only what takes room can be focused.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList)
  const onConfirm = vi.fn()
  const onClose = vi.fn()
  const texts = { title: 'Delete?', description: 'It is gone then.', confirmLabel: 'Delete' }
  render(<ConfirmActionDialog open {...texts} onConfirm={onConfirm} onClose={onClose} />)
  await expect.poll(() => document.activeElement?.textContent).toBe('Cancel')
  await userEvent.click(screen.getByRole('button', { name: 'Delete' }))
  expect(onConfirm).toHaveBeenCalledOnce()
  expect(onClose).not.toHaveBeenCalled()
  // `open` is still set after the confirmation, so the dialog is there to hear Escape, which
  // counts as closing.
  await userEvent.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledOnce()
})

test('tree labels keep their placeholder for the tree to fill', () => {
  i18n.addResource('en-US', 'translation', 'common.tree.noItems', 'Nothing')
  const Labels = () => JSON.stringify(useTreeLabels())
  render(<Labels />)
  const labels = JSON.parse(document.body.textContent!)
  expect(labels).toMatchObject({ moreActionsFor: 'More actions for {{name}}', noItems: 'Nothing' })
})
