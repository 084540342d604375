import { expect, test } from 'vitest'
import { type ColumnId, type ColumnWidths, fitColumns, moveBorder } from './column-widths'

const round = (widths: ColumnWidths, ids: ColumnId[]) => ids.map((id) => Math.round(widths[id]!))

test.each<[ColumnId[], room: number, expected: number[]]>([
  [['name', 'value'], 752, [338, 414]],
  [['name', 'value'], 100, [110, 120]],
  [['name', 'value', 'required'], 900, [342, 418, 140]],
])('%j in %i pixels', (visible, room, expected) => {
  const fitted = fitColumns({}, visible, room)
  expect(round(fitted, visible)).toEqual(expected)
  expect(round(fitColumns(fitted, visible, room), visible)).toEqual(expected)
})

test('a border stops where one of its columns does', () => {
  const pair: ColumnId[] = ['type', 'required']
  expect(round(moveBorder({}, 'type', 'required', 90), pair)).toEqual([140, 100])
  expect(round(moveBorder({}, 'type', 'required', -90), pair)).toEqual([120, 120])
  expect(round(moveBorder({}, 'name', 'value', 32), ['name', 'value'])).toEqual([212, 188])
})
