// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { openField } from './open-field'

const rules = {
  variables: [],
  editable: true,
  disabled: false,
  placeholder: '',
  ariaLabel: 'Value',
  invalid: false,
  isTabStop: true,
}

test('a text longer than what may be typed stays whole, and can only shrink', () => {
  const reports: string[] = []
  const long = 'x'.repeat(20_000)
  const { view, setText } = openField(
    document.body,
    long,
    { ...rules, maxLength: 10, allowLineBreaks: false },
    {
      onChange: (text) => reports.push(text),
      onSubmit: () => true,
      onFocusChange: () => {},
      extensions: [],
    },
  )
  // One letter for another keeps the length, so nothing is cut although the limit is 10.
  view.dispatch({ changes: { from: 0, to: 1, insert: 'y' } })
  expect(reports.pop()).toBe(`y${long.slice(1)}`)
  // Four letters more would make 20,004; the end is cut back to the length before the edit.
  view.dispatch({ changes: { from: 0, insert: 'more' } })
  expect(reports.pop()).toHaveLength(20_000)

  // The owner's own text may grow past any limit.
  setText(`${long}!`)
  expect(view.state.doc.length).toBe(20_001)
  setText('short')
  // From a short text the limit of 10 counts again: fourteen letters are cut to ten.
  view.dispatch({ changes: { from: 5, insert: ' and long' } })
  expect(reports.pop()).toBe('short and ')
})
