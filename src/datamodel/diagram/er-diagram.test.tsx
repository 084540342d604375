// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { readDataModel } from '../core/entities/extract-entities'
import { ErDiagram } from './er-diagram'

/**
 * Order refers to Customer, so the two tables are joined and belong to the same part of a vast
 * model.
 */
const doc = {
  components: {
    schemas: {
      Customer: { properties: { id: { type: 'integer' }, nickname: { type: 'string' } } },
      Order: { properties: { id: { type: 'integer' }, customer: { $ref: '#/components/schemas/Customer' } } },
    },
  },
}

// The tests look for translated texts, so these have to be loaded first.
beforeEach(async () => {
  await i18nReady
  // jsdom lays nothing out and reports zero for these sizes, so the diagram is given a pane of 900
  // by 600.
  Object.defineProperties(HTMLElement.prototype, {
    offsetWidth: { configurable: true, value: 900 },
    offsetHeight: { configurable: true, value: 600 },
  })
})
// Pressing a card scrolls the steps back to the top, and jsdom elements lack this method.
Element.prototype.scrollTo = () => {}
afterEach(cleanup)

/**
 * The name may also stand in the steps panel, so only the heading of a card counts.
 */
const card = (name: string) => screen.getByText(name, { selector: '.kr-er-card strong' })
const chosen = () =>
  [...document.querySelectorAll('.kr-er-card[data-selected] strong')].map((each) => each.textContent)
const show = (doc: object) => {
  const open = vi.fn()
  const sides = { dialect: 'mysql', onOpenEntity: open, onDownloadSql: () => {} } as const
  render(<ErDiagram doc={doc} {...readDataModel(doc)} {...sides} />)
  return open
}

test('the table that is pressed is the one that is told about, and a second press opens it', async () => {
  const open = show(doc)
  await waitFor(() => card('Order'))
  fireEvent.click(card('Order'))
  expect(chosen()).toEqual(['Order'])
  fireEvent.click(card('Customer'))
  expect(chosen()).toEqual(['Customer'])
  fireEvent.click(document.querySelector('.react-flow__pane')!)
  expect(chosen()).toEqual([])
  fireEvent.doubleClick(card('Order'))
  // Exactly one call: the single presses before it chose tables without opening any.
  expect(open.mock.calls).toEqual([['schema:Order']])
})

test('of a vast model the part around a table is drawn, and then that around another', async () => {
  // With Customer and Order that makes 162 tables, above the limit of 150, so a choice comes
  // before the diagram.
  const others = Array.from({ length: 160 }, (_, index) => [`Part${index}`, { properties: { id: {} } }])
  show({ components: { schemas: { ...doc.components.schemas, ...Object.fromEntries(others) } } })
  fireEvent.click(await screen.findByRole('button', { name: 'customers' }))
  await waitFor(() => card('Order'))
  expect(chosen()).toEqual(['Customer'])
  fireEvent.click(screen.getByText('Other tables'))
  const search = await screen.findByRole('searchbox')
  fireEvent.change(search, { target: { value: 'part159' } })
  fireEvent.submit(search)
  await waitFor(() => expect(chosen()).toEqual(['Part159']))
  // Part159 is joined to nothing, so its part holds that one table.
  expect(screen.queryByText('Order', { selector: '.kr-er-card strong' })).toBeNull()
})
