// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { MethodMenu } from './method-menu'

test('a method of one’s own is sent once it was confirmed, and offered again', async () => {
  // The elements are found by their English texts, so these must be loaded before the first
  // render.
  await i18nReady
  const onChange = vi.fn()
  render(<MethodMenu method="GET" onChange={onChange} />)
  // The trigger says GET each time, since the test never passes a chosen method back as the prop.
  const choose = async (name: string | RegExp) => {
    fireEvent.click(screen.getByLabelText('HTTP method: GET'))
    fireEvent.click(await screen.findByText(name))
  }
  const type = async (text: string, key: string) => {
    await choose('Custom method…')
    const field = await screen.findByPlaceholderText('PURGE')
    fireEvent.change(field, { target: { value: text } })
    fireEvent.keyDown(field, { key })
  }
  // A space makes the name invalid, so Enter leaves the field open and the blur has to close it.
  await type('two words', 'Enter')
  fireEvent.blur(screen.getByPlaceholderText('PURGE'))
  await type('link', 'Escape')
  expect(onChange).not.toHaveBeenCalled()
  await type('purge', 'Enter')
  await choose('PURGE')
  await choose('DELETE')
  // The first PURGE was typed in small letters, the second picked from the menu.
  expect(onChange.mock.calls).toEqual([['PURGE'], ['PURGE'], ['DELETE']])
})
