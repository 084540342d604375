/*
 * asFileRow gives back just the members that change, so each switch is spread over the row: "Tom"
 * waits in text meanwhile, and the path is read again from the first of the files.
 */
import { expect, test } from 'vitest'
import { asFileRow, type FormFieldRow } from './form-rows'

test('a field keeps its text while it is a file, and its files while it is a text', () => {
  const files = [{ name: 'cat.png', path: '/cat.png' }]
  const typed: FormFieldRow = { id: '1', key: 'pet', value: 'Tom', enabled: true }
  const file = { ...typed, ...asFileRow(typed, true) }
  expect(file).toMatchObject({ file: true, value: '' })
  const chosen = { ...file, files, value: '/cat.png' }
  const text = { ...chosen, ...asFileRow(chosen, false) }
  expect(text).toMatchObject({ file: false, value: 'Tom' })
  expect({ ...text, ...asFileRow(text, true) }).toMatchObject({ file: true, value: '/cat.png', files })
})
