// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { i18nReady } from '../platform/texts-ready'
import { Combobox } from './combobox'
import { ScrollStrip } from './scroll-strip'

// jsdom doesn't implement these scroll methods on elements, so a control calling one would throw
// without the stubs.
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
beforeEach(() => i18nReady)
afterEach(cleanup)

test('arrow keys go round a line of tabs and open them; in a line of buttons they only lead there', () => {
  const names = ['One', 'Two', 'Three']
  function Strip({ role }: { role: 'tablist' | 'group' }) {
    const [chosen, setChosen] = useState('One')
    return (
      <ScrollStrip role={role} label="All" activeKey={chosen}>
        {names.map((name) => {
          const state = role === 'group' ? { 'aria-pressed': name === chosen } : { role: 'tab' }
          // The mark shows which name is chosen, so the text of the focused button tells both
          // where the focus is and whether the choice went with it.
          return (
            <button key={name} type="button" {...state} onClick={() => setChosen(name)}>
              {name === chosen ? `${name}!` : name}
            </button>
          )
        })}
      </ScrollStrip>
    )
  }
  const walk = (role: 'tablist' | 'group') => {
    render(<Strip role={role} />)
    screen.getByText('One!').focus()
    // Starting from "One", End leads to "Three", the next ArrowRight wraps round to "One" and
    // ArrowLeft wraps back. The "x" at the end shows that other keys leave the focus alone.
    const seen = ['ArrowRight', 'End', 'ArrowRight', 'ArrowLeft', 'Home', 'x'].map((key) => {
      fireEvent.keyDown(document.activeElement!, { key })
      return document.activeElement!.textContent
    })
    // Both walks run within one test, so the first strip must go before the second is drawn, or
    // looking up "One!" could find two buttons and throw.
    cleanup()
    return seen
  }
  expect(walk('tablist')).toEqual(['Two!', 'Three!', 'One!', 'Three!', 'One!', 'One!'])
  // No click happens in a group, so "One" stays chosen and alone keeps its mark.
  expect(walk('group')).toEqual(['Two', 'Three', 'One!', 'Three', 'One!', 'One!'])
})

test('a field with proposals shows those that fit what is typed, and all of them when it is opened', async () => {
  const all = ['text/plain', 'text/html', 'image/png']
  function Field() {
    const [value, setValue] = useState('text/html')
    return <Combobox label="Type" value={value} onValueChange={setValue} options={all} />
  }
  render(<Field />)
  const field = screen.getByRole<HTMLInputElement>('combobox')
  const shown = () => screen.queryAllByRole('option').map(({ textContent }) => textContent)
  fireEvent.click(screen.getByRole('button', { name: 'Type' }))
  // The field already holds "text/html", yet opening offers all three: only typing narrows the
  // list.
  await waitFor(() => expect(shown()).toEqual(all))
  // Capitals check that case is ignored: "IMA" still finds "image/png".
  fireEvent.change(field, { target: { value: 'IMA' } })
  await waitFor(() => expect(shown()).toEqual(['image/png']))
  fireEvent.click(screen.getByText('image/png'))
  await waitFor(() => expect(field.value).toBe('image/png'))
  fireEvent.change(field, { target: { value: 'own/type' } })
  fireEvent.blur(field)
  // A value outside the proposals must survive leaving the field, not fall back to the last one
  // picked.
  expect(field.value).toBe('own/type')
})
