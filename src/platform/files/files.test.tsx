// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { parseCsv, toCsv } from './csv'
import { downloadCsv } from './download'
import { sanitizeFileName } from './file-name'
import { useDebouncedValue } from './use-debounced-value'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

// Types do not survive the way back: `true` returns as 'true', and null and undefined both as an
// empty string.
test('a table becomes CSV and comes back', () => {
  const csv = toCsv(
    [{ key: 'a', label: 'Name' }, { key: 'b' }],
    [
      ['x, "y"\r\nz', true],
      [null, 0],
      ['""', undefined],
      ['two\nlines', 1],
    ],
  )
  // A cell of two quotes becomes six: each is doubled, and a pair goes around them. A line break
  // inside a cell is kept as it was, while each row ends in \r\n.
  expect(csv).toBe('\uFEFFName,b\r\n"x, ""y""\r\nz",true\r\n,0\r\n"""""",\r\n"two\nlines",1\r\n')
  expect(parseCsv(csv)).toEqual({
    header: ['Name', 'b'],
    rows: [
      ['x, "y"\r\nz', 'true'],
      ['', '0'],
      ['""', ''],
      ['two\nlines', '1'],
    ],
  })
})

// A single blank line after a header of several columns is no row, but under a single column it is
// a row with an empty cell. The separator is counted in the header outside quotes, so the commas
// in "a,b,c,d" do not outvote the one semicolon.
test.each([
  ['', [], []],
  ['a,b\r\n\r\n', ['a', 'b'], []],
  ['a\r\n\r\n', ['a'], [['']]],
  ['a\rb\nc', ['a'], [['b'], ['c']]],
  ['a"b,c"d,e', ['ab,cd', 'e'], []],
  ['Name;"a,b,c,d"\r\nTom;1,5', ['Name', 'a,b,c,d'], [['Tom', '1,5']]],
  ['a\tb;c\td\n1\t;\t', ['a', 'b;c', 'd'], [['1', ';', '']]],
  ['sep=;\r\na;b\r\n1;2', ['a', 'b'], [['1', '2']]],
])('%j is read as a table', (text, header, rows) => {
  expect(parseCsv(text)).toEqual({ header, rows })
})

// Dashes and dots go from both ends only after the separators have become dashes: ..\..\Start
// turns into ..-..-Start and then into Start.
test.each([
  ['  Pets: my  API?.yaml ', 'Pets-_my_API-.yaml'],
  ['a<>|//b', 'a-b'],
  ['..\\..\\Start', 'Start'],
  ['...', 'export'],
])('a file for %j is named %s', (name, expected) => {
  expect(sanitizeFileName(name)).toBe(expected)
})

test.each([
  ['data', 'data.csv'],
  ['data.csv', 'data.csv'],
])('a table %s is saved as %s', (name, expected) => {
  const links: string[] = []
  URL.createObjectURL = () => 'blob:x'
  // The link is in the page just for the moment of the click, so its name is noted there.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    links.push(this.download)
  })
  downloadCsv(name, [{ key: 'a' }], [])
  expect(links).toEqual([expected])
  expect(document.querySelector('a')).toBeNull()
})

test('a value settles after a pause; that of another subject counts at once', () => {
  vi.useFakeTimers()
  const { result, rerender } = renderHook(({ value, key }) => useDebouncedValue(value, 150, key), {
    initialProps: { value: 'a', key: 1 },
  })
  rerender({ value: 'b', key: 1 })
  act(() => void vi.advanceTimersByTime(100))
  // This change drops the timer of 'b' after 100 ms and starts a new one, so 'c' counts 150 ms
  // from here and 'b' never shows.
  rerender({ value: 'c', key: 1 })
  act(() => void vi.advanceTimersByTime(149))
  expect(result.current).toBe('a')
  act(() => void vi.advanceTimersByTime(1))
  expect(result.current).toBe('c')
  // With another key the hook returns the new value in the same render, before a timer could run.
  rerender({ value: 'other', key: 2 })
  expect(result.current).toBe('other')
})
