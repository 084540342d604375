// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import type { Services } from '../../bridge/services'
import type { DatabaseProfile } from '../../bridge/services/database'
import { useDocumentStore } from '../../documents/use-document-store'
import { parseSpec } from '../../openapi/parse-spec'
import { i18nReady } from '../../platform/texts-ready'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import { extractEntities } from '../core/entities/extract-entities'
import type { LiveColumn } from '../core/live/live-table'
import { LiveTableView } from './live-table-view'

// PatchPreview takes its diff editor from this module. The tests need only the lists and buttons
// around it, so an empty component will do.
vi.mock('../../editor', () => ({ DiffCodeEditor: () => null }))
// jsdom has no scrollIntoView, and the preview calls it as soon as its panel is mounted. Without
// this stub, opening a preview would throw.
Element.prototype.scrollIntoView = () => {}
// Takes the view of one test off the page before the next renders, or the queries on screen could
// find two buttons of the same name.
afterEach(cleanup)

/**
 * User has the id but neither phone nor email, so a merge has something to add and something to
 * keep.
 */
const text = `openapi: 3.1.0
paths: {}
components:
  schemas:
    User:
      type: object
      properties:
        id: {type: integer}
`

// Goes the whole way from choosing a connection to a changed document, first merging into User and
// then adding a second component from the same table.
test('a live table brings what the document lacks, beside what is typed there meanwhile', async () => {
  // The queries below look for English labels, so the texts have to be loaded before anything
  // renders.
  await i18nReady
  const columns: LiveColumn[] = [
    { name: 'id', dataType: 'int', nullable: false, isPrimaryKey: true },
    { name: 'phone', dataType: 'varchar(20)', nullable: true, isPrimaryKey: false },
    { name: 'email', dataType: 'varchar(80)', nullable: true, isPrimaryKey: false },
  ]
  const shop = { id: 'db', name: 'Shop', dialect: 'mysql', host: 'localhost' } as const
  // Holds just some of the host's calls. Partial allows that here, and the cast does where it is
  // assigned to the window.
  const host: Partial<Services['databaseApi']> = {
    listProfiles: async () => ({ success: true, profiles: [shop] }),
    listTables: async () => ({ success: true, tables: [{ name: 'users' }] }),
    tableColumns: async () => ({ success: true, columns }),
    listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
    tableSample: async () => ({ success: true, rows: [{ id: 1, email: 'a@b.c' }] }),
  }
  window.databaseApi = host as Services['databaseApi']
  const document = {
    id: 'shop',
    name: 'Shop',
    value: text,
    path: null,
    hash: null,
    dirty: false,
    closed: false,
  }
  useDocumentStore.setState({ documents: [document], activeId: 'shop' })
  // Reads the store at each call, so that every check sees the newest text and not the one from
  // the start.
  const current = () => useDocumentStore.getState().documents[0]!.value
  const entities = extractEntities(parseSpec(text).document)
  const user = userEvent.setup()
  const click = async (name: string) => user.click(await screen.findByRole('button', { name }))
  render(<LiveTableView entity={entities[0]!} entities={entities} />)
  await user.selectOptions(await screen.findByRole('combobox'), 'db')
  // The address stands in a sample row, so once it is visible the connection is made and the rows
  // are read.
  await screen.findByText('a@b.c')
  // All columns start out chosen. The first click clears the choice and the second fills it again;
  // taking out phone then leaves id and email.
  await user.click(screen.getByLabelText('Select all columns'))
  await user.click(screen.getByLabelText('Select all columns'))
  await user.click(screen.getByLabelText('Select column phone'))
  await click('Preview patch')
  // Changes the text between preview and apply, so it no longer equals the one the patch was made
  // from. Applying must then merge into the newer text, or the new path would be lost.
  act(() => useDocumentStore.getState().update('shop', text.replace('paths: {}', 'paths: {/pets: {}}')))
  await click('Apply to specification')
  await waitFor(() => expect(current()).toContain('email:'))
  expect(current()).toContain('paths: {/pets: {}}')
  // The column that was taken out must not come back when the merge is done again.
  expect(current()).not.toContain('phone')

  const before = current()
  const name = screen.getByLabelText('Component name')
  // The space breaks the rule for names, so a notice appears and no preview opens.
  fireEvent.change(name, { target: { value: 'Two words' } })
  await click('Preview patch')
  // The pattern is loose, and the selector keeps it to the inside of a notice. Otherwise the label
  // "Component name" would match as well.
  await screen.findByText(/^Use letters|name/i, { selector: '.kr-notice *' })
  fireEvent.change(name, { target: { value: 'Caller' } })
  await click('Preview patch')
  await click('Reject')
  // Neither the refused name nor the rejected preview may have written anything.
  expect(current()).toBe(before)
  await click('Preview patch')
  await click('Apply to specification')
  // The s flag lets the dot cross line ends, so this asks for Caller somewhere after User, with
  // both in the text.
  await waitFor(() => expect(current()).toMatch(/User:.*Caller:/s))
})

// Starts with a saved connection that is not active, adds a second through the form and then opens
// the edit and manage dialogs on what was stored.
test('beside a table a connection is made, changed and managed, and the one that was saved is read', async () => {
  await i18nReady
  const bank = { id: 'bank', name: 'Bank', dialect: 'mysql', host: 'bank.test', port: 3306 } as const
  const profiles: DatabaseProfile[] = [bank]
  // Collects the id of each connection whose tables are listed, in order. push returns the new
  // length, so the first listing names its table "users 1" and the next would say "users 2".
  const read: string[] = []
  const host: Partial<Services['databaseApi']> = {
    vault: async () => ({ success: true, isInKeyStore: true }),
    listProfiles: async () => ({ success: true, profiles }),
    listTables: async (id) => ({ success: true, tables: [{ name: `users ${read.push(id)}` }] }),
    tableColumns: async () => ({ success: true, columns: [] }),
    listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
    tableSample: async () => ({ success: true, rows: [] }),
    saveProfile: async (given) => {
      const profile = { ...given, id: given.id ?? 'new' }
      // Changes the array in place, because listProfiles hands out this same one. A profile with
      // the same id is dropped before the given one is appended: saving "new" beside "bank" gives
      // two entries, and saving it again would still give two.
      profiles.splice(0, profiles.length, ...profiles.filter(({ id }) => id !== profile.id), profile)
      return { success: true, profile }
    },
  }
  window.databaseApi = host as Services['databaseApi']
  // The store outlives the first test and still holds its connection, so it goes back to its
  // initial state before the view renders.
  useDatabaseConnectionStore.setState(useDatabaseConnectionStore.getInitialState())
  const user = userEvent.setup()
  const click = async (name: string) => user.click(await screen.findByRole('button', { name }))
  const entities = extractEntities(parseSpec(text).document)
  render(<LiveTableView entity={entities[0]!} entities={entities} />)
  await click('New connection')
  fireEvent.change(await screen.findByLabelText('Name'), { target: { value: 'Shop' } })
  fireEvent.change(screen.getByLabelText('Host'), { target: { value: 'shop.test' } })
  await click('Save & connect')
  // The list must hold exactly one id: the saved connection was read once, and the bank was not
  // read at all.
  await waitFor(() => expect(read).toEqual(['new']))
  // The dialog closes in its own time, and the next click needs the page behind it.
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await click('Edit')
  // The form opens with the values of the connection just saved, which shows that it is the active
  // one.
  expect((await screen.findByLabelText<HTMLInputElement>('Host')).value).toBe('shop.test')
  await click('Cancel')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await click('Manage')
  // The connection from the start is still listed after the other was saved.
  await screen.findByText('bank.test:3306')
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})
