// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { reconcileDataModel } from '../core/reconciliation/reconcile'
import { ErStepsPanel, type ErStepsPanelProps } from './er-steps-panel'
import { PartChoice } from './part-choice'

afterEach(cleanup)

/**
 * Shared by both schemas, so that each table has a key column.
 */
const id = { type: 'integer', format: 'int64' }
const doc = {
  components: {
    schemas: {
      User: { properties: { id, name: { type: 'string' } } },
      Post: { properties: { id, author: { $ref: '#/components/schemas/User' } } },
    },
  },
}
/**
 * A column counts as primary key by its name alone: id is one, all others are not.
 */
const column = (name: string, dataType: string) => ({ name, dataType, isPrimaryKey: name === 'id' })
/**
 * Against the document, users lacks its name column, audit has no model, and posts is absent.
 */
const liveTables = [
  { name: 'users', columns: [column('id', 'bigint')] },
  { name: 'audit', columns: [column('id', 'int')] },
]

/**
 * The props come last, so a test can replace the reconciliation or an action. The returned mocks
 * are the ones to check unless an action was replaced.
 */
function show(props: Partial<ErStepsPanelProps>) {
  const actions = {
    onSelectTable: vi.fn(),
    onOpenEntity: vi.fn(),
    onCompare: vi.fn(),
    onDownloadSql: vi.fn(),
  }
  render(<ErStepsPanel reconciliation={reconcileDataModel({ doc })} {...actions} {...props} />)
  return actions
}
const section = (name: string) => within(screen.getByRole('region', { name }))
/**
 * The counts in the order of the panel: new, drifted, matched, extra.
 */
const overview = () =>
  section('Overview')
    .getAllByRole('definition')
    .map((count) => count.textContent)

test('without a database the steps create everything, with the SQL at hand', async () => {
  const { onSelectTable } = show({})
  // Without live tables both modelled tables count as new.
  expect(overview()).toEqual(['2', '0', '0', '0'])
  const [first, second] = section('Migration steps').getAllByRole('listitem')
  expect(first!.textContent).toContain('Create table users (model: User).')
  // Posts refers to users, so its table can only be created after that of step 1.
  expect(second!.textContent).toContain('After step 1')
  await userEvent.click(within(second!).getByText('View SQL'))
  // The pattern is anchored at both ends: the block holds the statement from its first word to the
  // closing semicolon.
  expect(second!.querySelector('pre')!.textContent).toMatch(/^CREATE TABLE `posts` \([\s\S]*\);$/)
  await userEvent.click(within(second!).getByRole('button', { name: 'posts' }))
  expect(onSelectTable).toHaveBeenCalledWith('posts')
  expect(screen.getByText(/^No database connected\./)).toBeTruthy()
})

test('beside a live database it tells what changes, and what a selected table lacks', async () => {
  const reconciliation = reconcileDataModel({ doc, liveTables })
  const { onCompare, onOpenEntity } = show({
    reconciliation,
    liveMode: true,
    connected: true,
    selectedTableKey: 'users',
  })
  // Posts is new, users has drifted, nothing matches, and audit is extra.
  expect(overview()).toEqual(['1', '1', '0', '1'])
  const selected = section('Selected table')
  expect(selected.getByText('Column name is missing from the live table.')).toBeTruthy()
  await userEvent.click(selected.getByRole('button', { name: 'Open in list' }))
  expect(onOpenEntity).toHaveBeenCalledWith('schema:User')
  await userEvent.click(screen.getByRole('button', { name: 'Refresh comparison' }))
  expect(onCompare).toHaveBeenCalled()
})

test('a table that only the database has is explained', () => {
  // Audit has no entity, so it is found among the orphan tables rather than the modelled ones.
  show({ reconciliation: reconcileDataModel({ doc, liveTables }), selectedTableKey: 'audit' })
  expect(section('Selected table').getByText(/^This table exists in the database/)).toBeTruthy()
})

test('of hundreds of tables only those in view stand in the page', () => {
  const tables = Array.from({ length: 500 }, (_, index) => ({ name: `t_${index}`, columns: [] }))
  show({ reconciliation: reconcileDataModel({ doc, liveTables: tables }), liveMode: true })
  // Neither users nor posts is among the 500 live tables, so both are new and all 500 are extra.
  expect(overview()).toEqual(['2', '0', '0', '500'])
  // Above 50 steps the list is virtual. The limit of 100 leaves room for the rows in view and the
  // items of the other lists.
  expect(screen.getAllByRole('listitem').length).toBeLessThan(100)
})

test('of hundreds of tables, the diagram begins with the one that was meant', () => {
  const onChoose = vi.fn()
  render(<PartChoice tables={['carts', 'customers', 'orders']} onChoose={onChoose} />)
  const buttons = screen.getAllByRole('button')
  // The second button is the second table given; the last one asks for all tables, which is told
  // as undefined.
  fireEvent.click(buttons[1]!)
  fireEvent.click(buttons.at(-1)!)
  const search = screen.getByRole('searchbox')
  // The space in front and the capitals must not matter, and the beginning of a name is enough to
  // find orders.
  fireEvent.change(search, { target: { value: ' ORD' } })
  fireEvent.submit(search.closest('form')!)
  expect(onChoose.mock.calls).toEqual([['customers'], [undefined], ['orders']])
})
