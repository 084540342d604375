// @vitest-environment jsdom
import { act, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Modal } from './modal'

/**
 * The animation keeps the closing dialog mounted. Without it `unmountOnExit` would remove the
 * dialog at once, and there would be nothing to open again halfway.
 */
const dialog = (open: boolean) => (
  <>
    <style>{'.kr-modal[data-state="closed"] { animation-name: fade; animation-duration: 1s }'}</style>
    <Modal open={open} onClose={() => {}} title="Import">
      <input />
    </Modal>
  </>
)

test('a dialog that opens again while it still closes can close once more', async () => {
  const { rerender } = render(dialog(true))
  await act(async () => {})
  // Closes, opens again before the closing has ended, then closes once more. The state follows a
  // render with a delay, hence the polling.
  for (const open of [false, true, false]) {
    rerender(dialog(open))
    await expect
      .poll(() => screen.getByRole('textbox').closest('.kr-modal'))
      .toHaveProperty('dataset.state', open ? 'open' : 'closed')
  }
})
