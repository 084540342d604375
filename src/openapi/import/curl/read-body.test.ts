/*
 * Checks how the data and form options of a curl command turn into a request body, by passing
 * hand-built arguments straight to encodePair, readData and readForm, with no shell text parsed on
 * the way.
 */
import { expect, test } from 'vitest'
import { encodePair, readData, readForm } from './read-body'

test.each([
  ['q=salt & pepper', 'q=salt%20%26%20pepper'],
  ['=a=b', 'a%3Db'],
  ['a text', 'a%20text'],
  ['q={{first name}} {{name}}', 'q=%7B%7Bfirst%20name%7D%7D%20{{name}}'],
])('data "%s" is sent as %s, and variables keep their names', (text, encoded) => {
  expect(encodePair(text)).toBe(encoded)
})

const data = (...values: string[]) => values.map((value) => ({ option: 'data' as const, value }))
/**
 * No input is set, so a path of "-" would stay a file here.
 */
const command = { words: [], comment: '' } as never

test('pieces of data are one body; a file alone is a file, and among others a variable', () => {
  expect(readData(data('a=1', 'b=2'), command)).toMatchObject({ kind: 'text', text: 'a=1&b=2' })
  expect(readData(data('@pets.json'), command)).toMatchObject({ kind: 'file', path: 'pets.json' })
  // Beside another piece the file can't be the whole body, and the blank in its name becomes a
  // hyphen.
  expect(readData(data('a=1', '@my pets.txt'), command)).toMatchObject({ text: 'a=1&{{my-pets.txt}}' })
  expect(readData([{ option: 'raw', value: '@ann' }], command)).toMatchObject({ text: '@ann' })
  const json = ['{"a": 1,', '"b": 2}'].map((value) => ({ option: 'json' as const, value }))
  expect(readData(json, command)).toMatchObject({ text: '{"a": 1,"b": 2}' })
})

test('the parts of a form say what they are, and a text that begins with a sign stays one', () => {
  const given = [
    { option: 'form' as const, value: 'photo=@"a \\"b\\".png";type=image/png;filename=cat.png' },
    { option: 'form' as const, value: 'note=two; words' },
    { option: 'formText' as const, value: 'sign=@ann;type=x' },
  ]
  // toMatchObject compares only the keys given here, but the number of fields has to agree.
  expect(readForm(given)).toMatchObject({
    fields: [
      { name: 'photo', isFile: true, mediaType: 'image/png', fileName: 'cat.png' },
      { name: 'note', value: 'two' },
      { name: 'sign', value: '@ann;type=x' },
    ],
  })
})
