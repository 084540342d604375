/*
 * Turns an owner's parameter list into table rows and turns edits of those rows back into whole
 * lists. Edits of the definitions run through `commit`, which carries the stored values along,
 * restores the blank row and reports to the owner. In request mode a value edit skips `commit` and
 * changes the `values` map alone; in design mode it becomes the parameter's `example`.
 */
import { useState } from 'react'
import type { Parameter } from '../../openapi/document'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import {
  isBlank,
  moveValues,
  type ParameterRow,
  rowKeys,
  rowsOf,
  withBlankRow,
} from '../model/parameter-rows'
import type { ParameterValue, ParameterValues } from '../model/saved-debug-request'

export interface ParameterOwner {
  parameters: readonly Parameter[]
  onChange: (parameters: Parameter[]) => void
  /** "request" edits what is sent, "design" the definitions: there a value is the parameter's example. */
  mode: 'request' | 'design'
  values: ParameterValues
  onValuesChange?: (values: ParameterValues) => void
}

export type ValueChanges = ReadonlyMap<ParameterRow, Partial<ParameterValue>>

/** The rows of a table, whose owner hears of each change as whole new lists. */
export function useParameterRows(owner: ParameterOwner, blankLocation: string | undefined) {
  const { parameters, onChange, mode, values, onValuesChange } = owner
  const [known, setKnown] = useState({ parameters, blankLocation })
  const [rows, setRows] = useState(() => rowsOf(parameters, [], blankLocation))
  // Setting state during render makes React run the hook again before it draws children, so rows
  // of an old list never reach the screen. `known` must be updated too, or the condition would
  // stay true and loop.
  if (known.parameters !== parameters || known.blankLocation !== blankLocation) {
    setKnown({ parameters, blankLocation })
    setRows(rowsOf(parameters, rows, blankLocation))
  }

  function commit(next: ParameterRow[]) {
    // Needs the rows from before and after the change, so it has to use `rows` as this render
    // knows them.
    const moved = moveValues(values, rows, next)
    const all = withBlankRow(next, undefined, blankLocation)
    setRows(all)
    // The blank row exists in the table only; the owner never receives it as a parameter.
    onChange(all.filter((row) => !isBlank(row)).map(({ parameter }) => parameter))
    // The same object coming back means that no value had to move, and the owner is spared a call.
    if (moved !== values) onValuesChange?.(moved)
  }

  function setValues(changes: ValueChanges) {
    if (mode === 'request') {
      const next = { ...values }
      const keys = rowKeys(rows)
      for (const [row, change] of changes) {
        // Each changed row must be one of the current `rows`, by identity, to have a key here.
        const key = keys.get(row)!
        // Later spreads win: defaults, then what is stored, then the change. A stored `{ value:
        // 'a', enabled: false }` changed by `{ value: 'b' }` stays disabled, while a row with
        // nothing stored starts out enabled.
        next[key] = { value: undefined, enabled: true, ...values[key], ...change }
        // Switching a row on or off carries no `value` and leaves the mark in place.
        if ('value' in change) delete next[key].isForgotten
      }
      return onValuesChange?.(next)
    }
    commit(
      rows.map((row) => {
        const change = changes.get(row)
        if (!change) return row
        // Takes `examples` out, since OpenAPI doesn't allow it next to `example`.
        const { examples, ...parameter } = row.parameter
        return { ...row, parameter: { ...parameter, example: change.value } }
      }),
    )
  }

  /** For the rows, which are many and should not be drawn for each other's sake. */
  const actions = useSteadyCallbacks({
    changeParameter: (id: string, parameter: Parameter) =>
      commit(rows.map((row) => (row.id === id ? { ...row, parameter } : row))),
    changeValue: (id: string, change: Partial<ParameterValue>) =>
      setValues(new Map([[rows.find((row) => row.id === id)!, change]])),
  })
  // `to` counts in the list without the moved row: in [a, b, c], moving 0 to 2 gives [b, c] and
  // then [b, c, a]. `toSpliced` copies, so `rows[from]` still finds the moved row.
  const move = (from: number, to: number) => commit(rows.toSpliced(from, 1).toSpliced(to, 0, rows[from]!))
  const remove = (gone: readonly ParameterRow[]) => commit(rows.filter((row) => !gone.includes(row)))
  return { rows, setValues, move, remove, actions }
}
