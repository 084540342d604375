// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import { documentRecords } from '../../../documents/records/document-records'
import type { DataField } from '../../../scenario/model/cards/data-form-card'
import '../../../locales/i18n'
import DataFormCard from './data-form-card'

// jsdom has no scrollTo on elements, so a component that calls it would throw here.
Element.prototype.scrollTo = () => {}
// Without this the form of one test would still stand in the next, and a lookup that expects a
// single button would find two.
afterEach(cleanup)

test('a value that was given can be corrected, and takes no other along', () => {
  const act = vi.fn()
  const field = (name: string, required: boolean): DataField => ({
    name,
    label: name,
    kind: 'text',
    required,
  })
  // The card id stays F in every render, so what changes between the steps is just the fields and
  // whether they were submitted.
  const show = (fields: DataField[], submitted?: boolean) => (
    <DataFormCard
      card={{ type: 'data-form', cardId: 'F', fields, ...(submitted && { submitted }) }}
      act={act}
      disabled={false}
      hasDiff={false}
    />
  )
  const type = (name: string, value: string) =>
    fireEvent.change(screen.getByLabelText(name), { target: { value } })
  const button = () => screen.getByRole<HTMLButtonElement>('button')

  const first = [field('user', true), field('city', true)]
  const { rerender } = render(show(first))
  type('user', 'Ann')
  // Of two required fields one is filled, so city is still missing and the button stays locked.
  expect(button().disabled).toBe(true)
  type('city', 'Bonn')
  fireEvent.click(button())
  expect(act).toHaveBeenLastCalledWith({ user: 'Ann', city: 'Bonn' })

  rerender(show(first, true))
  // The same fields now count as given: nothing is open, so there is nothing to send.
  expect(button().disabled).toBe(true)
  type('city', 'Kiel')
  fireEvent.click(button())
  // Only city was typed anew. Ann is left out, although the field is required, because the card
  // was already submitted.
  expect(act).toHaveBeenLastCalledWith({ city: 'Kiel' })

  // A changed plan needs one more.
  rerender(show([field('street', true), field('user', false), field('city', false)]))
  // Other fields mean a new key and so a fresh inner form. User and city are optional now and
  // untouched, which keeps them out of the answer.
  type('street', 'Main')
  fireEvent.click(button())
  expect(act).toHaveBeenLastCalledWith({ street: 'Main' })
})

test('each kind of value is asked for in its own way, and handed over as it was chosen', async () => {
  const act = vi.fn()
  // Every field gets these options, but only select and multiselect read them.
  const options = ['red', 'green', 'blue'].map((value) => ({ value, label: value }))
  const kinds = ['boolean', 'select', 'multiselect', 'textarea', 'number', 'secret'] as const
  const fields = kinds.map(
    (kind): DataField => ({ name: kind, label: `A ${kind}`, kind, required: true, options }),
  )
  render(
    <DataFormCard
      card={{ type: 'data-form', cardId: 'kinds', fields }}
      act={act}
      disabled={false}
      hasDiff={false}
    />,
  )
  fireEvent.click(screen.getByRole('switch', { name: 'A boolean' }))
  // The list opens after the click, so the option is awaited before it is chosen.
  await userEvent.click(screen.getByRole('combobox', { name: 'A select' }))
  await userEvent.click(await screen.findByRole('option', { name: 'green' }))
  // Red is pressed twice and so taken back: red, then red and green, then all three, then green
  // and blue.
  for (const name of ['red', 'green', 'blue', 'red']) fireEvent.click(screen.getByRole('button', { name }))
  for (const [label, value] of [
    ['A textarea', 'Two\nlines'],
    ['A number', '4.5'],
    ['A secret', 's3cret'],
  ] as const) {
    // Checked before each entry: at least the field that is typed next is still missing, so the
    // button must be locked.
    expect(screen.getByRole<HTMLButtonElement>('button', { name: /continue|save|use/i }).disabled).toBe(true)
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  }
  fireEvent.submit(screen.getByLabelText('A number').closest('form')!)
  // The number arrives as the text 4.5, since no control turns it into a number.
  expect(act).toHaveBeenCalledExactlyOnceWith({
    boolean: true,
    select: 'green',
    multiselect: ['green', 'blue'],
    textarea: 'Two\nlines',
    number: '4.5',
    secret: 's3cret',
  })
})

test('a secret that was typed and not sent is gone with its card, and not asked for again', () => {
  // An optional field of a submitted card isn't open until something is typed into it.
  const fields: DataField[] = [{ name: 'password', label: 'password', kind: 'secret', required: false }]
  const show = () =>
    render(
      <DataFormCard
        card={{ type: 'data-form', cardId: 'left', fields, submitted: true }}
        act={() => {}}
        disabled={false}
        hasDiff={false}
      />,
    )
  const { unmount } = show()
  fireEvent.change(screen.getByLabelText('password'), { target: { value: 's3cret' } })
  // The lookup throws if there is no such button, so it is a check by itself: typing has opened
  // the field again.
  screen.getByRole('button', { name: 'Save test data' })
  unmount()
  show()
  // The second card starts without the typed secret, so a kept note that the field was changed
  // must not open it.
  screen.getByRole('button', { name: 'Saved' })
  // All kept forms are searched as one text, so the secret would be found under whatever name it
  // was written.
  expect(JSON.stringify([...documentRecords.all('', 'form').values()])).not.toContain('s3cret')
})
