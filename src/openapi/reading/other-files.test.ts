/*
 * Checks which references nameIn accepts as files and how it resolves them against the folder of
 * the file that holds them.
 */
import { expect, test } from 'vitest'
import { nameIn } from './other-files'

// Percent signs are decoded before the address is split, so encoded dots and backslashes climb
// like plain ones.
test.each([
  ['pet.yaml', 'pet.yaml'],
  ['./schemas/../pet%20one.yaml#/Pet', 'pet one.yaml'],
  ['.\\schemas\\pet.yaml', 'schemas/pet.yaml'],
  ['schemas/../../secret.yaml', undefined],
  ['..\\secret.yaml', undefined],
  ['%2e%2e/secret.yaml', undefined],
  ['..%5Csecret.yaml', undefined],
  ['/etc/hosts', undefined],
  ['\\\\server\\share', undefined],
  ['file:///etc/hosts', undefined],
  ['C:/secret.yaml', undefined],
  ['https://a.example/pet.yaml', undefined],
  ['#/components', undefined],
])('%s names a file in the folder of the document: %s', (reference, name) => {
  expect(nameIn('api.yaml', reference)).toBe(name)
})

test('a file further down may name those above it, as far as the document lies', () => {
  // Two steps up use up both folders, paths and pets; a third has nothing left to leave.
  expect(nameIn('paths/pets/all.yaml', '../../schemas/pet.yaml')).toBe('schemas/pet.yaml')
  expect(nameIn('paths/pets/all.yaml', '../../../schemas/pet.yaml')).toBe(undefined)
})
