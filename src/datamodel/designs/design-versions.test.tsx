// @vitest-environment jsdom
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { useDataModelDesignsStore } from './designs-store'
import { manualDesign } from './draft'
import { QuickSql } from './quick-sql'

// The editor becomes a plain `pre`, so that the SQL can be read straight from the page.
vi.mock('../../editor', () => ({ LazyCodeEditor: ({ value }: { value: string }) => <pre>{value}</pre> }))
vi.mock('../diagram/design-er-diagram', () => ({ DesignErDiagram: () => null }))

test('a version that is chosen is shown, written as SQL, noted as executed and brought back; the others stay', async () => {
  await i18nReady
  const value = 'openapi: 3.1.0\npaths: {/pets: {get: {}}}\n'
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  const names = ['cats', 'dogs', 'birds', 'fish']
  // Each save has a different table name, so it makes a version of its own: `cats` is 1, `dogs` 2,
  // `birds` 3 and `fish` 4. The name then tells which versions a piece of SQL was made from.
  for (const name of names) {
    const design = manualDesign(name)
    const plan = { ...design, tables: design.tables.map((table) => ({ ...table, name })) }
    useDataModelDesignsStore.getState().save('shop:mysql', plan, value)
  }
  const saved = () => useDataModelDesignsStore.getState().designs['shop:mysql']!
  const onDialect = vi.fn()
  render(<QuickSql documentId="shop" dialect="mysql" onDialect={onDialect} onAdvanced={() => {}} />)
  const click = (text: string) => fireEvent.click(screen.getByText(text))
  const sql = () => document.querySelector('pre')!.textContent
  // The same number can also stand in the heading, so only the list in `nav` is searched.
  const version = (number: number) =>
    fireEvent.click(screen.getByText(`V${number}`, { selector: 'nav strong' }))
  // Gives the names in the order of the versions, not in that of the SQL.
  const tables = () => names.filter((name) => sql()?.includes(name))

  version(3)
  click('Create SQL')
  expect(tables()).toEqual(['birds'])
  click('Upgrade SQL')
  // An upgrade starts from the version before unless another is picked, so version 3 is compared
  // with 2 and both names turn up.
  expect(tables()).toEqual(['dogs', 'birds'])
  const from = screen.getByLabelText(/^Compare/)
  // The last option stands for `cats`, so the upgrade now skips `dogs`.
  fireEvent.change(from, { target: { value: [...from.querySelectorAll('option')].at(-1)!.value } })
  expect(tables()).toEqual(['cats', 'birds'])
  version(2)
  expect(tables()).toEqual(['cats', 'dogs'])
  click('Executed · update baseline')
  // The baseline moves to version 2, which is on screen, while the plan stays at the newest,
  // version 4.
  expect([saved().baseline?.tables[0]?.name, saved().plan.tables[0]!.name]).toEqual(['dogs', 'fish'])
  version(4)
  click('Pending upgrade')
  // The pending upgrade runs from the executed version to the newest, passing over `birds`.
  expect(tables()).toEqual(['dogs', 'fish'])

  version(1)
  click('Use this version again')
  // An old version comes back as a new one at the end, number 5, and history is not rewound.
  await waitFor(() => expect(saved().plan.tables[0]!.name).toBe('cats'))
  expect(screen.getByText('V5', { selector: 'h2' })).toBeTruthy()

  for (const isOn of [true, false]) {
    const box = screen.getByLabelText<HTMLInputElement>(/^Update SQL automatically/, { selector: 'input' })
    // A click toggles, so it is made only where the box differs from the wanted state.
    if (box.checked !== isOn) act(() => void fireEvent.click(box))
    expect(saved().autoUpdate).toBe(isOn)
  }
})
