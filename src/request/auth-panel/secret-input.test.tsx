// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import '../../locales/i18n'
import { SecretInput } from './secret-input'

afterEach(cleanup)

test.each([
  ['{{to', 'text'],
  ['{{token}}', 'text'],
  ['{{token}}sesame', 'password'],
  ['sesame', 'password'],
  ['{{a}}{{b', 'password'],
])('"%s" is shown as %s: only the name of a variable is no secret', (value, type) => {
  const variables = [{ name: 'token', value: 'sesame' }]
  render(<SecretInput ariaLabel="Token" value={value} variables={variables} onChange={() => {}} />)
  const field = screen.getByLabelText<HTMLInputElement>('Token')
  expect(field.type).toBe(type)
  const offered = Array.from(field.list?.options ?? [], (option) => option.value)
  expect(offered).toEqual(type === 'text' ? ['{{token}}'] : [])
})

test('a secret of several lines is hidden until somebody wants to see it', () => {
  render(<SecretInput ariaLabel="Private key" value="sesame" multiline onChange={() => {}} />)
  const isHidden = () => screen.getByLabelText('Private key').dataset.masked === 'true'
  const before = isHidden()
  fireEvent.click(screen.getByRole('button', { name: 'Show secret' }))
  expect([before, isHidden()]).toEqual([true, false])
})
