// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../locales/i18n'
import { SegmentedControl } from './segmented-control'

// Each case needs an empty document: `getByRole` fails when a control left over from an earlier
// one matches as well.
afterEach(cleanup)

/**
 * B is disabled so that the keys have something to pass over, and the quotes in D's value would
 * break a selector made from it without escaping.
 */
const options = [
  { value: 'a', label: 'A' },
  { value: 'b', label: 'B', disabled: true },
  { value: 'c', label: 'C' },
  { value: 'd "quoted"', label: 'D' },
]

// The ends are joined: left from A leads to D, down from D to A. Right from A skips B.
test.each([
  ['a', 'ArrowRight', 'c'],
  ['a', 'ArrowLeft', 'd "quoted"'],
  ['d "quoted"', 'ArrowDown', 'a'],
  ['c', 'Home', 'a'],
  ['a', 'End', 'd "quoted"'],
])('from %s, %s chooses %s', async (value, key, next) => {
  const onValueChange = vi.fn()
  render(<SegmentedControl options={options} defaultValue={value} onValueChange={onValueChange} />)
  await userEvent.tab()
  await userEvent.keyboard(`{${key}}`)
  expect(onValueChange.mock.calls).toEqual([[next]])
  expect(document.activeElement).toHaveProperty('dataset.value', next)
  expect(screen.getByRole('radio', { checked: true })).toBe(document.activeElement)
})

// The click on A reports nothing because A is current. C is reported, yet A stays checked, since
// `value` is never rendered anew.
test('a control of its caller changes only when the caller says so, and never to what it is', async () => {
  const onValueChange = vi.fn()
  render(<SegmentedControl options={options} value="a" onValueChange={onValueChange} />)
  await userEvent.click(screen.getByRole('radio', { name: 'A' }))
  await userEvent.click(screen.getByRole('radio', { name: 'C' }))
  expect(onValueChange.mock.calls).toEqual([['c']])
  expect(screen.getByRole('radio', { checked: true }).textContent).toBe('A')
})
