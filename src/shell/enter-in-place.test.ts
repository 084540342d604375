// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { keepEnterInPlace } from './enter-in-place'

test('Enter that closes a dialog does not press the button that opened it, held or in a hurry', () => {
  keepEnterInPlace()
  document.body.innerHTML =
    '<button id="one"></button><button id="other"></button><div role="dialog"><input></div>'
  const [button, other, dialog, field] = ['#one', '#other', 'div', 'input'].map(
    (name) => document.querySelector<HTMLElement>(name)!,
  )
  // The fake clock that press moves on, so the gaps between keys are exact whatever the speed of
  // the machine.
  let now = 1000
  /** Whether the key does what it is there for. */
  const press = (target: Element, afterMs: number, key: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...key })
    now += afterMs
    // timeStamp is a read-only getter of Event, so an own property has to cover it.
    Object.defineProperty(event, 'timeStamp', { value: now })
    return target.dispatchEvent(event)
  }
  expect(press(button!, 0)).toBe(true)
  button!.click()
  field!.click()
  expect(press(field!, 100)).toBe(true)
  dialog!.remove()
  expect(press(button!, 30, { repeat: true })).toBe(false)
  expect(press(button!, 100)).toBe(false)
  // The gap counts from the key before, though that one was blocked: 1530 - 1230 = 300, still
  // below 400.
  expect(press(button!, 300)).toBe(false)
  // What a program presses for its user elsewhere is meant.
  expect(press(other!, 10)).toBe(true)
  expect(press(button!, 500)).toBe(true)
  // Hurried too, but the last accepted press was at the button itself and in no dialog.
  expect(press(button!, 100)).toBe(true)
})
