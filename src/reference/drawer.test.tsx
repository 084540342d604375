// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { ViewerDrawer } from './drawer'

test('a drawer closes by its button, by Escape and by a click beside it, and not by one within', () => {
  // Sets `open` as a browser would, since a query by role passes over a dialog that is closed.
  HTMLDialogElement.prototype.showModal = function () {
    this.open = true
  }
  HTMLDialogElement.prototype.close = () => {}
  const onClose = vi.fn()
  render(
    <ViewerDrawer open onClose={onClose} label="Contents" side="left">
      <a href="#pets">Pets</a>
    </ViewerDrawer>,
  )
  fireEvent.click(screen.getByText('Pets'))
  expect(onClose).not.toHaveBeenCalled()
  const drawer = screen.getByRole('dialog')
  // Here the dialog itself is the target, which is how a click beside the content arrives.
  fireEvent.click(drawer)
  // Browsers report Escape to a modal dialog as a `cancel` event.
  fireEvent(drawer, new Event('cancel', { cancelable: true }))
  fireEvent.click(screen.getByRole('button'))
  expect(onClose).toHaveBeenCalledTimes(3)
})
