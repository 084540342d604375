// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import type { DatabaseProfile } from '../../../bridge/services/database'
import { useDatabaseConnectionStore } from '../../../datamodel/connections/database-connection-store'
import { i18nReady } from '../../../platform/texts-ready'
import type { DataTable } from '../../model/data-table'
import DataTableCard from './data-table-card'

/**
 * Vitest moves the mocks below above the imports, so the functions they use must be hoisted with
 * them.
 */
const query = vi.hoisted(() => vi.fn())
const download = vi.hoisted(() => vi.fn())
vi.mock('../../../platform/files/download', () => ({ downloadCsv: download }))
vi.mock('../../../datamodel/connections/read-only-query', () => ({ runReadOnlyQuery: query }))

test('a table is its user’s: cell by cell, from a file that can be read, or from the chosen database', async () => {
  // The elements are found by their translated texts, so these must be loaded before the first
  // render.
  await i18nReady
  const profiles = ['shop', 'bank'].map((id) => ({ id, name: id, dialect: 'mysql' }) as DatabaseProfile)
  vi.stubGlobal('databaseApi', {})
  // Hydrating does nothing here, so opening the picker leaves these two profiles in place, with
  // shop as the active one.
  useDatabaseConnectionStore.setState({ profiles, activeProfileId: 'shop', hydrate: async () => {} })
  const columns = [{ key: 'name' }, { key: 'city' }]
  let table: DataTable = {
    columns,
    rows: [
      ['Ann', 'Ghent'],
      ['Bob', 'Riga'],
      ['Cem', 'Oslo'],
    ],
  }
  // Plays the parent that owns the table: an accepted one comes back as props, and the outer
  // variable follows it for the checks.
  function Card() {
    const [shown, setShown] = useState(table)
    table = shown
    return (
      <DataTableCard
        card={{ type: 'data-table', cardId: 't', ...shown }}
        act={setShown}
        disabled={false}
        hasDiff={false}
      />
    )
  }
  render(<Card />)
  // Labels count rows from 1, so this is the row at index 1.
  fireEvent.change(screen.getByLabelText('city row 2'), { target: { value: 'Rome' } })
  expect(table.rows).toEqual([
    ['Ann', 'Ghent'],
    ['Bob', 'Rome'],
    ['Cem', 'Oslo'],
  ])
  // What can't be kept stays where it can be mended.
  const city = () => screen.getByLabelText<HTMLInputElement>('city row 2')
  // 40,000 characters in one cell, more than a table may keep.
  const endless = 'Rome'.repeat(10_000)
  fireEvent.change(city(), { target: { value: endless } })
  // The input shows what was typed and is marked invalid, while the table still holds the last
  // value that was accepted.
  expect([city().value, city().ariaInvalid, table.rows[1]![1]]).toEqual([endless, 'true', 'Rome'])
  screen.getByRole('alert')
  fireEvent.change(city(), { target: { value: 'Rome' } })
  expect(screen.queryByRole('alert')).toBeNull()
  const copied = vi.fn(async (_: string) => {})
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copied } })
  fireEvent.click(screen.getByText('Copy CSV'))
  // The pattern takes any line end between the rows.
  await waitFor(() => expect(copied.mock.lastCall?.[0]).toMatch(/name,city\s+Ann,Ghent\s+Bob,Rome/))

  fireEvent.click(screen.getByText('Download'))
  // The card has neither ref nor title, so the name is made from the fallback, with its spaces
  // turned into underscores.
  expect(download).toHaveBeenCalledExactlyOnceWith('test-data_test_data', columns, table.rows)

  // The file input is hidden and has no label, so it is found by its type.
  const chooser = document.querySelector<HTMLInputElement>('input[type=file]')!
  const upload = (text: string) =>
    fireEvent.change(chooser, { target: { files: [new File([text], 'a.csv')] } })
  // A header alone is refused, and the three rows from before must survive it.
  upload('name,city\n')
  await screen.findByText('The CSV has no data rows.')
  expect(table.rows).toHaveLength(3)
  // A file that is accepted replaces all rows and isn't added to them.
  upload('name,city\nDua,Bern\n')
  await waitFor(() => expect(table.rows).toEqual([['Dua', 'Bern']]))

  fireEvent.click(screen.getByText('Pull from database'))
  const statement = () => screen.getByLabelText<HTMLTextAreaElement>('Read-only SELECT statement')
  // Both profiles have the same dialect and the table is the same, so this suggestion is also the
  // one expected for bank.
  const first = statement().value
  fireEvent.change(statement(), { target: { value: 'SELECT name FROM goods' } })
  // That was meant for the other one.
  fireEvent.change(screen.getByLabelText('Database connection'), { target: { value: 'bank' } })
  expect(statement().value).toBe(first)
  fireEvent.change(statement(), { target: { value: 'SELECT name FROM clients' } })
  // A failed query must leave the typed statement in place, so that it can be run again.
  query.mockRejectedValueOnce(new Error('Nobody answers.'))
  fireEvent.click(screen.getByText('Run SELECT'))
  await screen.findByText('Nobody answers.')
  expect(statement().value).toBe('SELECT name FROM clients')
  // An answer without rows can't become a table: the old message goes, but the picker stays open
  // with its statement.
  query.mockResolvedValueOnce({ columns: ['name'], rows: [], rowCount: 0, capped: 200 })
  fireEvent.click(screen.getByText('Run SELECT'))
  await waitFor(() => expect(screen.queryByText('Nobody answers.')).toBeNull())
  expect(statement().value).toBe('SELECT name FROM clients')
  query.mockResolvedValueOnce({ columns: ['name'], rows: [{ name: 'Eve' }], rowCount: 1, capped: 200 })
  // The message goes when a run starts, the button comes back when it ends. A click before that
  // would be lost.
  await waitFor(() => expect(screen.getByText<HTMLButtonElement>('Run SELECT').disabled).toBe(false))
  fireEvent.click(screen.getByText('Run SELECT'))
  await waitFor(() => expect(table.rows).toEqual([['Eve']]))
  // The query went to the connection that was chosen, not to the active one.
  expect(query).toHaveBeenLastCalledWith('bank', 'SELECT name FROM clients')
})
