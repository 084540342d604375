// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test } from 'vitest'
import { Tips } from './tips'

afterEach(cleanup)

/**
 * Undefined while no tip is shown.
 */
const tip = () => document.querySelector('.kr-tip')?.textContent

// "Save" gets no tip because its text already says the same. The text area gets the hint of the
// view around it.
test('by keyboard each control tells its tooltip, unless it can be read already', async () => {
  const user = userEvent.setup()
  render(
    <>
      <button type="button" aria-label="Clear" />
      <button type="button" title="Save">
        Save
      </button>
      <div data-keyboard-hint="Esc, then Tab">
        <textarea />
      </div>
      <Tips />
    </>,
  )
  const tips: (string | undefined)[] = []
  // The second round walks the same three stops after pointer use, where focus must bring up no
  // tip.
  for (const device of ['keyboard', 'pointer']) {
    document.documentElement.dataset.focusNavigation = device
    for (let stop = 0; stop < 3; stop++) {
      await user.tab()
      tips.push(tip())
    }
    // A fourth Tab leaves the last control, so that the next round starts at the first button
    // again.
    await user.tab()
  }
  expect(tips).toEqual(['Clear', undefined, 'Esc, then Tab', undefined, undefined, undefined])
})

test('the pointer finds the same tip, also when it changes, and leaves the control as it was', async () => {
  const user = userEvent.setup()
  const controls = (title: string | undefined) => (
    <>
      <div title="Around">
        <button type="button" title={title}>
          ✕
        </button>
      </div>
      <p>Elsewhere</p>
      <Tips />
    </>
  )
  const { rerender } = render(controls('Copy'))
  const button = screen.getByRole('button')
  await user.hover(button)
  // Polled, since the tip needn't be there as soon as the hover is done.
  await expect.poll(tip).toBe('Copy')
  // While hovered, the title is empty: the browser would otherwise show its own tooltip as well.
  expect(button.title).toBe('')
  rerender(controls('Copied'))
  await expect.poll(tip).toBe('Copied')
  await user.hover(screen.getByText('Elsewhere'))
  // On leaving, the button gets the title of the latest render back, not the "Copy" it had when
  // the pointer came.
  expect([tip(), button.title]).toEqual([undefined, 'Copied'])

  await user.hover(button)
  await expect.poll(tip).toBe('Copied')
  // Losing the title under the pointer removes the tip; the "Around" of the parent doesn't step
  // in.
  rerender(controls(undefined))
  await expect.poll(tip).toBeUndefined()
  await user.hover(screen.getByText('Elsewhere'))
  // An attribute that React has removed must not return when the pointer leaves.
  expect(button.hasAttribute('title')).toBe(false)
})
