// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import type { ParameterRow } from '../model/parameter-rows'
import type { ParameterValues } from '../model/saved-debug-request'
import { makeParameterValue } from './generate/make-value'
import { useMadeValues } from './use-made-values'

// Replaces the module's exports with empty mocks, so a call does nothing useful until `openTable`
// gives `makeParameterValue` its behaviour.
vi.mock('./generate/make-value')
afterEach(cleanup)

const rows = ['q', 'limit', 'page'].map((name) => ({ parameter: { name, in: 'query' } })) as ParameterRow[]
const keyOf = (name: string) => JSON.stringify(['query', name])

/** The table of these parameters, and the values that are still being made for it. */
function openTable() {
  // Holds the `resolve` of each pending promise by parameter name, which lets a test change the
  // table between asking for values and getting them.
  const making = new Map<string, (value: unknown) => void>()
  vi.mocked(makeParameterValue).mockImplementation(
    ({ parameter }) => new Promise((resolve) => making.set(parameter.name!, resolve)),
  )
  const setValues = vi.fn()
  const table = (values: ParameterValues = {}, shown = rows) => ({ rows: shown, values, setValues })
  const { result, rerender } = renderHook(({ document, ...props }) => useMadeValues(props, document), {
    initialProps: { ...table(), document: {} },
  })
  return {
    result,
    setValues,
    // Without a third argument each call passes a fresh object, which the hook takes for another
    // document. A test that wants its run to survive has to pass the same one each time.
    show: (values: ParameterValues, shown = rows, document = {}) =>
      rerender({ ...table(values, shown), document }),
    // The promise is deliberately not awaited: it settles only after `arrive`, so waiting for it
    // here would hang.
    make: () => act(async () => void result.current.makeValues(rows)),
    arrive: () =>
      act(async () => {
        for (const [name, resolve] of making) resolve(`made for ${name}`)
      }),
  }
}

test('values that are made up fill only what nobody has edited or removed meanwhile', async () => {
  const document = {}
  const { result, setValues, show, make, arrive } = openTable()
  show({}, rows, document)
  await make()
  expect(result.current.isBusy).toBe(true)
  // While the values are pending, `q` gets a value of its own and `page` leaves the table, so
  // `limit` is the one row left to fill.
  show({ [keyOf('q')]: { value: 'mine', enabled: true } }, rows.slice(0, 2), document)
  await arrive()
  expect(setValues.mock.calls).toEqual([[new Map([[rows[1], { value: 'made for limit' }]])]])
  expect(result.current.isBusy).toBe(false)
})

test('values that are made up for another document are dropped, and others can be asked for at once', async () => {
  const { result, setValues, show, make, arrive } = openTable()
  await make()
  show({})
  expect(result.current.isBusy).toBe(false)
  // The promises still resolve, but their run was aborted when the document changed and returns
  // before it reaches `setValues`.
  await arrive()
  expect(setValues).not.toHaveBeenCalled()
})
