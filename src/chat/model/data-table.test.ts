import { expect, test } from 'vitest'
import { i18n } from '../../locales/i18n'
import { columnsNamed, guessTableName, tableFromCsv, tableProblem } from './data-table'

test('headers become keys that a placeholder can name', () => {
  expect(columnsNamed([' Order ID ', 'Name', 'name', '价格', 'id'])).toEqual([
    { key: 'order_id', label: 'Order ID' },
    { key: 'name', label: 'Name' },
    { key: 'name_2', label: 'name' },
    { key: 'column', label: '价格' },
    { key: 'id' },
  ])
})

test('under the headers of the card a file keeps its columns; else they are made anew', () => {
  const columns = [
    { key: 'id', type: 'integer' },
    { key: 'vip', label: 'VIP' },
  ]
  const known = { columns, rows: [] }
  expect(tableFromCsv({ header: ['id', ' VIP'], rows: [['1'], ['2', 'yes', 'more']] }, known)).toEqual({
    columns,
    rows: [
      ['1', ''],
      ['2', 'yes'],
    ],
  })
  const { columns: others } = tableFromCsv({ header: ['VIP', 'id'], rows: [] }, known)
  expect(others).toEqual([{ key: 'vip', label: 'VIP' }, { key: 'id' }])
})

const tableOf = (columns: number, rows: number, cell: string | null = 'x') => ({
  columns: Array.from({ length: columns }, (_, index) => ({ key: `c${index}` })),
  rows: Array.from({ length: rows }, () => Array.from({ length: columns }, () => cell)),
})

test.each([
  [tableOf(0, 1), 'The CSV has no header row.'],
  [tableOf(51, 1), 'The CSV has 51 columns; the limit is 50.'],
  [tableOf(1, 0), 'The CSV has no data rows.'],
  [tableOf(1, 1001), 'The CSV has 1001 rows; the limit is 1000.'],
  [tableOf(2, 1, 'x'.repeat(2001)), 'Cell at row 1, column 1 exceeds 2000 characters.'],
  [tableOf(50, 1000, null), undefined],
])('a table that is too large or empty says so', (table, problem) => {
  expect(tableProblem(table, i18n.t)).toBe(problem)
})

test.each([
  [{ ref: 'GET /users/{id}/orders' }, 'orders'],
  [{ title: 'Products test data' }, 'data'],
  [{ ref: 'GET /x; DROP' }, 'DROP'],
  [{}, undefined],
])('%o speaks of the table %s', (card, name) => {
  expect(guessTableName(card)).toBe(name)
})
