import { expect, test } from 'vitest'
import { isOpenVariable, secretValues, secretVariables } from './secret-variables'

test('a variable is secret by its mark, its name, its value, or where it signs in', () => {
  const variables = [
    { name: 'marked', value: 'rhubarb', secret: true },
    { name: 'apiKey', value: ' 9f8e7d6c5b4a ' },
    { name: 'x', value: 'pineapple' },
    { name: 'kept', value: 'q7Rt9vBx2LmZ' },
    { name: 'host', value: 'api.example.com/v1' },
    { name: 'order', value: '0b9f6a52-1c2d-4e3f-8a9b-0c1d2e3f4a5b' },
    { name: 'colour', value: 'blue' },
  ]
  const names = (signingIn?: ReadonlySet<string>) =>
    secretVariables(variables, signingIn).map(({ name }) => name)
  expect(names()).toEqual(['marked', 'apiKey', 'kept'])
  expect(names(new Set(['x'])), 'what signs in').toEqual(['marked', 'apiKey', 'x', 'kept'])
  expect(secretValues(variables), 'as it stands elsewhere').toContain('9f8e7d6c5b4a')
  expect(variables.filter(isOpenVariable).map(({ name }) => name)).toEqual(['x', 'host', 'order', 'colour'])
})
