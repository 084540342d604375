// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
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
