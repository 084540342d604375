// @vitest-environment jsdom
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { beforeEach, expect, test, vi } from 'vitest'
import { Select } from './select'

// Typed in one go, however busy the machine is.
beforeEach(() => void vi.spyOn(Event.prototype, 'timeStamp', 'get').mockReturnValue(1))

// "date" must end at the exact entry although `date-time` stands before it; one more character,
// the hyphen, leaves only the longer one.
test.each([
  ['none', 'date', 'date'],
  ['date', 'date', 'date'],
  ['none', 'date-', 'date-time'],
  ['date', 'int', 'int32'],
])('with %s chosen, typing "%s" chooses %s', async (value, typed, expected) => {
  const names = ['none', 'date-time', 'date', 'time', 'int32']
  const chosen: string[] = []
  const options = names.map((name) => ({ value: name, label: name }))
  // The caller owns the value, so each choice is rendered back before the next letter counts from
  // it.
  const show = (now: string) => (
    <Select
      ariaLabel="Format"
      value={now}
      options={options}
      onValueChange={(next) => {
        chosen.push(next)
        view.rerender(show(next))
      }}
    />
  )
  const view = render(show(value))
  screen.getByRole('combobox').focus()
  await userEvent.keyboard(typed)
  // If typing never leaves the entry that was chosen, nothing is reported and the initial value
  // counts.
  expect(chosen.at(-1) ?? value).toBe(expected)
  view.unmount()
})
