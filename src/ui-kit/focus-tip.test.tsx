// @vitest-environment jsdom
import { render } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { FocusTip } from './focus-tip'

// The tooltip is rendered after the three controls, and `data-focus-navigation` on the root
// element says which device moves the focus.
test('by keyboard each control tells its tooltip, unless it can be read already', async () => {
  const user = userEvent.setup()
  const { container } = render(
    <>
      <button type="button" title="Clear">
        ✕
      </button>
      <button type="button" title="Save">
        Save
      </button>
      <div data-keyboard-hint="Esc, then Tab">
        <textarea />
      </div>
      <FocusTip />
    </>,
  )
  const tips: (string | undefined)[] = []
  // The same three stops are walked twice, so the pointer round proves that focus alone shows no
  // tip.
  for (const device of ['keyboard', 'pointer']) {
    document.documentElement.dataset.focusNavigation = device
    for (let stop = 0; stop < 3; stop++) {
      await user.tab()
      tips.push(container.querySelector('.kr-focus-tip')?.textContent)
    }
    // The fourth Tab leaves the last control, so the next round starts at the first button again.
    await user.tab()
  }
  expect(tips).toEqual(['Clear', undefined, 'Esc, then Tab', undefined, undefined, undefined])
})
