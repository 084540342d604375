import { expect, test } from 'vitest'
import { withCorrectedRows } from './data-tables'

const table = (...rows: string[][]) => ({ columns: [{ key: 'user' }, { key: 'city' }], rows })
const [eva, max] = [
  ['eva', 'Kiel'],
  ['max', 'Bonn'],
]
const row = ([user, city]: string[]) => ({ user: user!, city: city! })

test.each([
  ['all of them', [eva, max], [eva, ['max', 'Ulm'], ['tom', 'Köln']], [eva, ['max', 'Ulm'], ['tom', 'Köln']]],
  ['one of them', [max], [eva, ['max', 'Ulm']], [['max', 'Ulm']]],
  ['one that has moved', [max], [max], [max]],
  ['rows of its own', [['max', 'Jena']], [eva, ['max', 'Ulm']], [['max', 'Jena']]],
])('a plan follows the table that it has its rows from: %s', (_, used, after, expected) => {
  const plan = { name: 'A', data: used.map((each) => row(each!)), steps: [] }
  const corrected = withCorrectedRows(plan, table(eva!, max!), table(...(after as string[][])))
  expect(corrected.data).toEqual(expected.map((each) => row(each!)))
})
