// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, expect, test } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { grownShop } from '../core/test/shop-designs'
import { DesignTableEditor } from './design-table-editor'

// Both tests look things up through `screen`, so an editor left over from the first would make
// labels in the second ambiguous.
afterEach(cleanup)

test('two tables are linked as they were chosen, whatever happens to the others meanwhile', async () => {
  await i18nReady
  const user = userEvent.setup()
  let design = grownShop
  // Plays the owner of the design: what `onChange` hands over goes into state and comes back as
  // the prop, while the outer `design` follows the latest render for the assertions.
  function Editor() {
    const [shown, setShown] = useState(grownShop)
    design = shown
    return <DesignTableEditor design={shown} disabled={false} onChange={setShown} />
  }
  render(<Editor />)
  const table = (name: string) => within(screen.getByRole('region', { name }))
  const choose = (side: string, name: string) => user.selectOptions(screen.getByLabelText(side), name)
  // Reads the visible text of the chosen options, because their values are places in the table
  // list and would not show a rename.
  const chosen = () =>
    ['First table', 'Second table'].map(
      (side) => screen.getByLabelText<HTMLSelectElement>(side).selectedOptions[0]!.text,
    )
  const add = () => user.click(screen.getByRole('button', { name: 'Add link table' }))

  await choose('First table', 'orders')
  await choose('Second table', 'orders')
  // A table can't be linked to itself: the attempt leaves the design alone and raises an alert,
  // which the next choice clears.
  await add()
  screen.getByRole('alert')
  await choose('Second table', 'coupons')
  expect(screen.queryByRole('alert')).toBeNull()
  // The choice is held as a place, so it follows the table through its new name.
  await user.type(table('coupons').getByLabelText('Table'), '_new')
  expect(chosen()).toEqual(['orders', 'coupons_new'])
  // One table less gives the link builder a new key, so it starts over with both selects back on
  // their placeholders.
  await user.click(table('customers').getByRole('button', { name: 'Delete table' }))
  expect(design.tables.map(({ name }) => name)).not.toContain('customers')
  expect(design.tables).toHaveLength(grownShop.tables.length - 1)
  // Others have moved up to where the chosen ones stood.
  expect(chosen()).toEqual(['First table', 'Second table'])

  await choose('First table', 'coupons_new')
  await choose('Second table', 'products')
  const before = design.tables.length
  await add()
  // The first click added a table, which also restarts the link builder with nothing chosen. The
  // second click therefore meets a disabled button, and only one table is added.
  await add()
  expect(design.tables).toHaveLength(before + 1)
  expect(design.tables.at(-1)!.columns.flatMap(({ references = [] }) => references)).toEqual([
    'coupons_new',
    'products',
  ])
})

test('what is chosen of a column, and an index that goes, change nothing beside them', async () => {
  await i18nReady
  // The index to be deleted stands in the middle, so removing the wrong place would show at either
  // end.
  const indexes = ['email', 'nickname', 'id'].map((name) => ({ columns: [name], unique: false }))
  const [customers, ...others] = grownShop.tables
  let design = { ...grownShop, tables: [{ ...customers!, indexes }, ...others] }
  function Editor() {
    const [shown, setShown] = useState(design)
    design = shown
    return <DesignTableEditor design={shown} disabled={false} onChange={setShown} />
  }
  render(<Editor />)
  const field = (label: string) => screen.getByLabelText(new RegExp(`^${label}: customers.nickname`))
  const choose = (label: string, value: string) => fireEvent.change(field(label), { target: { value } })
  fireEvent.click(field('Unique'))
  choose('References', 'orders')
  expect(JSON.stringify(design.tables[0])).toContain('orders')
  // The empty option takes the reference away again.
  choose('References', '')
  choose('Type', 'integer')
  choose('Format', 'int64')
  choose('Purpose / source', 'How friends call them')
  fireEvent.click(screen.getByLabelText(/index.*nickname/i))
  const [id, email, nickname] = customers!.columns
  expect(design.tables).toEqual([
    {
      ...customers,
      columns: [
        id,
        email,
        expect.objectContaining({
          ...{ name: 'nickname', type: 'integer', format: 'int64', nullable: true, unique: true },
          description: 'How friends call them',
        }),
      ],
      indexes: [indexes[0], indexes[2]],
    },
    ...others,
  ])
  // `objectContaining` lets further members pass, so a reference left behind needs a check of its
  // own.
  expect(design.tables[0]!.columns[2]!.references).toBeUndefined()
  // The column of the shared fixture is still as it was, which shows that edits work on copies.
  expect(nickname!.unique).toBe(false)
  // The key moves to the one that is pressed, and a column goes without its neighbours.
  fireEvent.click(field('Nullable'))
  // `nickname` was made unique above, and as the key it is expected to be so no longer.
  fireEvent.click(field('PK'))
  // A rename is applied to the design kept when naming began, so the field is entered before its
  // value changes. Otherwise the edits made so far would be missing from the result.
  fireEvent.focus(field('Column'))
  choose('Column', 'alias')
  fireEvent.click(screen.getByLabelText('Delete column email'))
  fireEvent.click(screen.getAllByText('Add column')[0]!)
  const [first, second, ...more] = design.tables[0]!.columns
  expect([first, second]).toMatchObject([
    { name: id!.name, primaryKey: false },
    { name: 'alias', primaryKey: true, nullable: false, unique: false },
  ])
  // Of three columns one was deleted and one added; the two taken out above leave just the new
  // one.
  expect(more).toHaveLength(1)
  expect(design.tables.slice(1)).toEqual(others)
  const region = within(screen.getByRole('region', { name: 'customers' }))
  fireEvent.change(region.getAllByLabelText('Purpose / source')[0]!, { target: { value: 'Who buys' } })
  fireEvent.click(screen.getByText('Add table'))
  expect(design.tables.slice(0, -1)).toMatchObject([
    { name: 'customers', description: 'Who buys' },
    ...others,
  ])
  // The others, `customers` and the table just added.
  expect(design.tables).toHaveLength(others.length + 2)
})
