/*
 * Checks that a name loses its plus sign, and that only a place marked with one gets encoded
 * slashes back.
 */
import { expect, test } from 'vitest'
import { fillTemplate, templateNames } from './path-template'

test('a parameter may take the rest of the address', () => {
  const path = '/users/{id}/files/{path+}'
  expect(templateNames(path)).toEqual(['id', 'path'])
  expect(fillTemplate(path, (name) => ({ id: 'a%2Fb', path: 'a%2Fb' })[name])).toBe('/users/a%2Fb/files/a/b')
  expect(fillTemplate(path, () => undefined)).toBe(path)
})
