// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushEdits, saveEdits } from '../base/held-edits'
import { useHeldText } from './use-held-text'

// Fake timers stand still, so no timeout fires between the steps by itself.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  // Unmounts while the fake clock is in place, so a timeout cleared on the way out meets the clock
  // that set it.
  cleanup()
  vi.useRealTimers()
})

function Field({ value, onCommit }: { value: string; onCommit: (text: string) => void }) {
  const { text, onChange, leave } = useHeldText(value, onCommit)
  return <input value={text} onChange={onChange} onBlur={leave} />
}

test('an owner that answers late takes no letter away, and has the last text in the end', () => {
  const given: string[] = []
  const field = (value: string) => <Field value={value} onCommit={(text) => void given.push(text)} />
  const { rerender } = render(field(''))
  const input = screen.getByRole<HTMLInputElement>('textbox')
  const type = (value: string) => fireEvent.change(input, { target: { value } })

  // The value stays '' meanwhile, so three texts end up given and unanswered.
  for (const text of ['price ', 'price in', 'price in cents']) {
    type(text)
    flushEdits()
  }
  type('price in cents.')
  for (const late of ['price', 'price in cents']) {
    // 'price' answers 'price ' once its blank is trimmed, and 'price in cents' answers the last
    // one given. Each answer drops what was given up to it, and the draft with its full stop
    // stays.
    rerender(field(late))
    expect(input.value).toBe('price in cents.')
  }
  // Deleted again before the owner has heard of it.
  flushEdits()
  // The owner's value is 'price in cents' already, but the last text given has the full stop.
  // Compared with the value alone, this one would pass as known and never be handed over.
  type('price in cents')
  flushEdits()
  expect(given.at(-1)).toBe('price in cents')
  rerender(field('price in cents'))
  expect(input.value).toBe('price in cents')

  // Undo, or somebody else.
  rerender(field('price'))
  // The earlier 'price ' has been answered and dropped, so this value matches nothing given and
  // replaces the draft, even in the middle of typing.
  expect(input.value).toBe('price')
})

test('a text that was not accepted is kept until it is, and stands there the next time', () => {
  const kept: (string | undefined)[] = []
  // Both mounts share this list: the second begins with its last entry, and an accepted text adds
  // undefined, which clears it.
  const refused = { read: () => kept.at(-1), keep: (text: string | undefined) => void kept.push(text) }
  function Name() {
    const { text, isRejected, onChange, leave } = useHeldText('price', (typed) => typed !== 'cost', refused)
    return <input value={text} aria-invalid={isRejected} onChange={onChange} onBlur={leave} />
  }
  const input = () => screen.getByRole<HTMLInputElement>('textbox')
  const type = (value: string) => {
    fireEvent.change(input(), { target: { value } })
    flushEdits()
  }
  render(<Name />)
  type('cost')
  expect(kept).toEqual(['cost'])
  cleanup()
  render(<Name />)
  expect([input().value, input().ariaInvalid]).toEqual(['cost', 'true'])
  type('costs')
  expect(kept.at(-1)).toBeUndefined()
})

test('a field that is about something else now shows what was refused there', () => {
  // The refused text equals the value shown before, so the text alone would look right even if
  // nothing had been read anew; aria-invalid tells the difference.
  const kept: Record<string, string> = { Shop: 'Pet' }
  const refused = { read: (value: unknown) => kept[String(value)], keep() {} }
  function Name({ value }: { value: string }) {
    const { text, isRejected } = useHeldText(value, () => false, refused)
    return <input value={text} aria-invalid={isRejected} readOnly />
  }
  const { rerender } = render(<Name value="Pet" />)
  rerender(<Name value="Shop" />)
  const { value, ariaInvalid } = screen.getByRole<HTMLInputElement>('textbox')
  expect([value, ariaInvalid]).toEqual(['Pet', 'true'])
})

test('what was saved is not taken back by Escape, a text that was refused is', () => {
  const given: string[] = []
  function Price({ value }: { value: string }) {
    // Only '' is refused: push returns the new length, which is never false.
    const { text, isChanged, onChange, takeBack } = useHeldText(
      value,
      (typed) => typed !== '' && given.push(typed),
    )
    return <input value={text} onChange={onChange} onKeyDown={() => isChanged && takeBack()} />
  }
  const { rerender } = render(<Price value="1" />)
  const input = screen.getByRole<HTMLInputElement>('textbox')
  const type = (value: string) => fireEvent.change(input, { target: { value } })
  const pressEscape = () => fireEvent.keyDown(input, { key: 'Escape' })
  type('12')
  // The typing has paused before.
  flushEdits()
  rerender(<Price value="12" />)
  // '12' is known by now, so saving hands over nothing more, but moves what Escape leads back to
  // from '1' to '12'.
  act(saveEdits)
  pressEscape()
  expect([input.value, given]).toEqual(['12', ['12']])
  type('123')
  pressEscape()
  expect(input.value).toBe('12')
  type('')
  // Saving a refused text leaves that point at '12', so Escape still has something to take back.
  act(saveEdits)
  pressEscape()
  expect(input.value).toBe('12')
})
