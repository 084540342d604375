// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { load } from 'js-yaml'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useAiBackend } from '../ai/ai-backend'
import { documentRecords } from '../documents/records/document-records'
import { useDocumentStore } from '../documents/use-document-store'
import { i18nReady } from '../platform/texts-ready'
import { KeepAlive } from '../ui-kit/keep-alive'
import { useConnectionDraftStore } from './connections/connection-draft-store'
import type { DatabaseDesign } from './core/design/database-design'
import { firstShop, grownShop } from './core/test/shop-designs'
import DataModelToolBody from './data-model-tool-body'
import type { DesignRequest } from './designs/design-data-model'
import { useDataModelDesignsStore } from './designs/designs-store'

/**
 * Calls of vi.mock are moved above the imports, so what their factories use has to be hoisted as
 * well.
 */
const download = vi.hoisted(() => vi.fn())
// Both downloads share one mock: lastCall is the latest of either kind, with the file name first.
vi.mock('../platform/files/download', () => ({ downloadText: download, downloadCsv: download }))
// The editor becomes a plain pre element, which is where the tests read the SQL that is shown.
vi.mock('../editor', () => ({ LazyCodeEditor: ({ value }: { value: string }) => <pre>{value}</pre> }))
// A page without a layout can draw none.
vi.mock('./diagram/design-er-diagram', () => ({
  // An output element has the role "status", by which the first test finds the names of the drawn
  // tables.
  DesignErDiagram: ({ plan }: { plan: DatabaseDesign }) => (
    <output>{plan.tables.map(({ name }) => name).join(' ')}</output>
  ),
}))
vi.mock('./diagram/er-diagram', () => ({
  // The id stands for the schema Order in the document below, so a click has to lead to that
  // entity.
  ErDiagram: ({ onOpenEntity }: { onOpenEntity: (id: string) => void }) => (
    <button type="button" onClick={() => onOpenEntity('schema:Order')}>
      Order in the diagram
    </button>
  ),
}))
/** What a model was asked for; it answers when the test says so, wanted or not. */
const asked = vi.hoisted(() => [] as (DesignRequest & { answer: (design: DatabaseDesign) => void })[])
vi.mock('./designs/design-data-model', () => ({
  // The request is noted at once, but its promise stays open until the test calls answer. So the
  // length of asked counts the requests, and an answer can come after a cancel.
  designDataModel: (_: unknown, request: DesignRequest) =>
    new Promise((resolve) => asked.push({ ...request, answer: (design) => resolve({ design }) })),
}))

/**
 * It gives three tables: Customer, Order, and one for the request body of /visits, which has no
 * schema of its own.
 */
const text = `openapi: 3.1.0
info: {title: Shop, version: '1'}
paths:
  /visits:
    post:
      requestBody: {content: {application/json: {schema: {type: object, properties: {place: {type: string}}}}}}
components:
  schemas:
    Customer: {type: object, properties: {id: {type: integer}, nickname: {type: string}}}
    Order: {type: object, properties: {id: {type: integer}, note: {type: string}}}
`
const { save } = useDataModelDesignsStore.getState()
/**
 * Designs are kept by document id and dialect, as in "shop:mysql", so one dialect can be checked
 * without touching another.
 */
const designOf = (dialect = 'mysql') => useDataModelDesignsStore.getState().designs[`shop:${dialect}`]
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByText(name))
const tool = (visible = true) => (
  <KeepAlive visible={visible}>
    <DataModelToolBody />
  </KeepAlive>
)
// jsdom has no scrollIntoView, and a call to it would throw.
Element.prototype.scrollIntoView = () => {}

beforeEach(async () => {
  await i18nReady
  // Emptied in place, because the mocked module holds this same array.
  asked.length = 0
  const shop = { id: 'shop', name: 'Shop', value: text, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  useDataModelDesignsStore.setState({ designs: {} })
  // Any kind but "none" makes the tool begin with quick SQL and not with the workbench.
  useAiBackend.setState({ backend: { kind: 'service' } as never })
  await documentRecords.fill('shop')
})
afterEach(cleanup)

test('each version of a design is read, compared, executed and brought back as that one', async () => {
  const smallShop = { ...firstShop, tables: firstShop.tables.slice(0, 1) }
  // Makes four versions: V1 with customers and orders, V2 with all six tables, V3 with customers
  // alone, and V4 equal to V1. Each is saved with the current text, so the last one counts as
  // synced.
  for (const design of [firstShop, grownShop, smallShop, firstShop]) save('shop:mysql', design, text)
  render(tool())
  const version = (name: string) => fireEvent.click(screen.getByText(name, { selector: 'li strong' }))
  // Takes the last element with that role, as others on the page may have it too.
  const shown = () => screen.getAllByRole('status').at(-1)!.textContent
  await screen.findByText('Version history')
  screen.getByText('Synced with current spec')
  expect(shown()).toBe('customers orders')
  version('V2')
  expect(shown()).toContain('coupons')
  await press('Changes')
  const changes = () =>
    [...document.querySelectorAll('.kr-design-changes strong')].map((each) => each.textContent)
  expect(changes()).toContain('coupons')
  // V4 is compared with V3, which has customers only, so orders is the one difference.
  version('V4')
  expect(changes()).toEqual(['orders'])
  // The option's value is read from its label, as the test does not know the id of the version. V1
  // and V4 hold the same design, so comparing them leaves no changes.
  const first = screen.getByText<HTMLOptionElement>('V1', { selector: 'option' }).value
  fireEvent.change(screen.getByRole('combobox'), { target: { value: first } })
  expect(changes()).toEqual([])
  // Another version begins with the one before it.
  version('V3')
  // V3 follows V2 and has no coupons any more: a table that went away is a change, too.
  expect(changes()).toContain('coupons')
  version('V2')
  await press('Create SQL')
  expect(document.querySelector('pre')!.textContent).toMatch(/CREATE TABLE .*coupons/)
  await press('Executed · update baseline')
  // The history runs from the oldest version to the newest, so ids[1] is V2, the one marked as
  // executed.
  const ids = designOf()!.history!.map(({ id }) => id)
  expect(designOf()!.baselineRevisionId).toBe(ids[1])

  version('V1')
  await press('Use this version again')
  // The plan is that of V1 again, but the baseline stays at V2, because using a version does not
  // execute it.
  expect(designOf()).toMatchObject({ plan: firstShop, baselineRevisionId: ids[1] })
  fireEvent.click(screen.getByLabelText('Export history'))
  // Four saves, and still four entries after V1 was brought back.
  expect(JSON.parse(download.mock.lastCall![1]).history).toHaveLength(4)
})

test('a model designs what its user asked for last, for that database, and only while somebody looks', async () => {
  const { rerender } = render(tool())
  await press('SQL Server')
  await press('Generate SQL')
  await waitFor(() => expect(asked).toMatchObject([{ dialect: 'sqlserver' }]))
  await press('Cancel')
  // The answer to the cancelled request comes late and must not be saved as a design.
  await act(async () => asked[0]!.answer(firstShop))
  expect(designOf('sqlserver')).toBeUndefined()
  await press('Generate SQL')
  await waitFor(() => expect(asked).toHaveLength(2))
  await act(async () => asked[1]!.answer(grownShop))
  await screen.findByText('Synced with current spec')
  // Only the dialect that was asked for gets the design; the one for MySQL stays undefined.
  expect([designOf('sqlserver')!.plan, designOf()]).toEqual([grownShop, undefined])

  fireEvent.click(screen.getByRole('switch'))
  // Only timeouts are faked, so that the delay after an edit can be stepped through while the rest
  // of the clock runs on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  act(() => useDocumentStore.getState().update('shop', `${text}# more\n`))
  await act(() => vi.advanceTimersByTimeAsync(1000))
  screen.getByText('Spec changed; SQL is not up to date')
  // Hidden before the delay is over: nine more seconds pass and no third request may follow. It
  // comes only after the tool is visible again and time has moved on.
  rerender(tool(false))
  await act(() => vi.advanceTimersByTimeAsync(9000))
  expect(asked).toHaveLength(2)
  rerender(tool())
  await act(() => vi.advanceTimersByTimeAsync(9000))
  // The real timers come back before waitFor, which has to wait in real time.
  vi.useRealTimers()
  await waitFor(() => expect(asked).toHaveLength(3))
})

test('tables are found by their columns, and keep the names that were typed', async () => {
  render(tool())
  await press('More tools')
  const list = () => screen.getAllByRole('listitem').map((item) => item.querySelector('strong')!.textContent)
  await waitFor(() => expect(list()).toHaveLength(3))
  const search = screen.getByLabelText('Search entities')
  // No table is called that; only the nickname column of Customer matches, and in other letter
  // case.
  fireEvent.change(search, { target: { value: 'NICK' } })
  await waitFor(() => expect(list()).toEqual(['Customer']))
  fireEvent.change(search, { target: { value: '' } })
  await waitFor(() => expect(list()).toHaveLength(3))

  // This table's name is derived from the path, so it is looked up by pattern and not written out.
  const visits = list().find((name) => /visit/i.test(name!))!
  const field = () => screen.getByLabelText<HTMLInputElement>('Physical table name')
  const name = (entity: string, table: string) => {
    fireEvent.click(screen.getByText(entity, { selector: 'li strong' }))
    fireEvent.change(field(), { target: { value: table } })
    fireEvent.blur(field())
  }
  // The document has no place for this one.
  name(visits, 'seen')
  name('Customer', 'clients')
  name('Order', 'sales')
  // The names of the two schemas are written into the document itself as x-table-name.
  expect(load(useDocumentStore.getState().documents[0]!.value)).toMatchObject({
    components: { schemas: { Customer: { 'x-table-name': 'clients' }, Order: { 'x-table-name': 'sales' } } },
  })
  // Goes back to the first table after two others were named, to see that its name was kept
  // without the document.
  fireEvent.click(screen.getByText(visits, { selector: 'li strong' }))
  expect(field().value).toBe('seen')
  await press('DDL .sql')
  const [file, sql] = download.mock.lastCall!
  expect(file).toBe('schema_mysql.sql')
  // The \W takes the quote in front of each name. The names are sorted, since the order of the
  // tables in the script does not matter here.
  expect([...sql.matchAll(/CREATE TABLE IF NOT EXISTS \W(\w+)/g)].map(([, table]) => table).sort()).toEqual([
    ...['clients', 'sales', 'seen'],
  ])
  const copied = vi.fn(async (_: string) => {})
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copied } })
  await press('Copy all DDL')
  expect(copied).toHaveBeenCalledWith(sql)
  await press('ER diagram')
  await press('Order in the diagram')
  // The diagram hands over an id, and the field then shows the name typed for Order earlier.
  await waitFor(() => expect(field().value).toBe('sales'))
  expect(within(screen.getByRole('table')).getByText('note')).toBeTruthy()
})

test('a connection that somebody has asked for opens its form once', async () => {
  render(tool())
  act(() => useConnectionDraftStore.getState().requestDraft({ dialect: 'mysql', host: 'db.test' }))
  const dialog = await screen.findByRole('dialog')
  fireEvent.click(within(dialog).getAllByRole('button', { name: /Close|Cancel/ })[0]!)
  // The draft itself has to be gone, since the dialog stays open for as long as there is one.
  await waitFor(() => expect(useConnectionDraftStore.getState().draft).toBeUndefined())
})

test('a table is read from each side, and copied and saved as the one that is shown', async () => {
  const copied = vi.fn(async (_: string) => {})
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copied } })
  // The mock is shared by the whole file, so calls of earlier tests are dropped first.
  download.mockClear()
  render(tool())
  await press('More tools')
  // Two tables in a row show that copying and saving follow the selection and do not keep the
  // first table.
  for (const name of ['Customer', 'Order']) {
    fireEvent.click(await screen.findByText(name, { selector: 'li strong' }))
    await press('DDL')
    const sql = document.querySelector('pre')!.textContent!
    expect(sql).toContain(name === 'Order' ? 'note' : 'nickname')
    // The button may still say "Copied" from the round before. The anchors keep "Copy all DDL"
    // from matching.
    await press(/^(Copy|Copied)$/)
    await waitFor(() => expect(copied).toHaveBeenLastCalledWith(sql))
    await press('.sql')
    expect(download).toHaveBeenLastCalledWith(
      expect.stringMatching(/^\w+\.sql$/),
      `${sql}\n`,
      expect.anything(),
    )
    await press('Sample data')
    await press('Download CSV')
    // The CSV download gets its columns and rows as data and not as text, so they can be checked
    // directly.
    const [file, columns, rows] = download.mock.lastCall!
    expect(file).toMatch(name === 'Order' ? /^order.*csv$/ : /^customer.*csv$/)
    expect(columns.map(({ key }: { key: string }) => key)).toContain(name === 'Order' ? 'note' : 'nickname')
    expect(rows.length).toBeGreaterThan(0)
  }
  await press('Connections')
  fireEvent.click(within(await screen.findByRole('dialog')).getAllByRole('button', { name: /Close/ })[0]!)
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  // Closing the dialog leads back to the workbench, because "More tools" had opened it before.
  screen.getByText('Copy all DDL')
  await press('Back to SQL')
  await screen.findByText('More tools')
  // Without documents the empty state takes over, and its own button has to open the dialog as
  // well.
  act(() => useDocumentStore.setState({ documents: [], activeId: null }))
  await press('Manage connections')
  await screen.findByRole('dialog')
})
