// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import type { DataField } from '../../../scenario/model/cards/data-form-card'
import '../../../locales/i18n'
import DataFormCard from './data-form-card'

afterEach(cleanup)

test('a value that was given can be corrected, and takes no other along', () => {
  const act = vi.fn()
  const field = (name: string, required: boolean): DataField => ({
    name,
    label: name,
    kind: 'text',
    required,
  })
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
  expect(button().disabled).toBe(true)
  type('city', 'Bonn')
  fireEvent.click(button())
  expect(act).toHaveBeenLastCalledWith({ user: 'Ann', city: 'Bonn' })

  rerender(show(first, true))
  expect(button().disabled).toBe(true)
  type('city', 'Kiel')
  fireEvent.click(button())
  expect(act).toHaveBeenLastCalledWith({ city: 'Kiel' })

  // A changed plan needs one more.
  rerender(show([field('street', true), field('user', false), field('city', false)]))
  type('street', 'Main')
  fireEvent.click(button())
  expect(act).toHaveBeenLastCalledWith({ street: 'Main' })
})
