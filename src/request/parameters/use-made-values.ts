/*
 * Asks for made-up values for a set of rows in parallel and writes back those whose row is still
 * in the table with the value it had at the start. One AbortController stands for the current run;
 * a newer run, another document or unmounting aborts it. Results go to the owner in a single
 * `setValues` call, while `failure` and `isBusy` tell the view how the run went.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { type ParameterRow, rowKeys } from '../model/parameter-rows'
import type { ParameterValues } from '../model/saved-debug-request'
import { makeParameterValue } from './generate/make-value'
import type { ValueChanges } from './use-parameter-rows'

interface TableState {
  rows: ParameterRow[]
  values: ParameterValues
  setValues: (changes: ValueChanges) => void
}

const valueIn = ({ rows, values }: TableState, row: ParameterRow) => values[rowKeys(rows).get(row) ?? '']

/** Makes values up for chosen rows, all at once. What the user edits meanwhile stays as it is. */
export function useMadeValues(table: TableState, document: OpenApiDocument | undefined) {
  const { t } = useTranslation()
  const [failure, setFailure] = useState('')
  const [isBusy, setBusy] = useState(false)
  const latest = useRef(table)
  // Refreshed on each render, so `makeValues` can compare the table it started from, kept in its
  // closure, with the one on screen when the values arrive.
  latest.current = table
  const running = useRef<AbortController>(undefined)
  // Values made for another document are of no use.
  useEffect(
    () => () => {
      running.current?.abort()
      setBusy(false)
    },
    [document],
  )

  async function makeValues(rows: readonly ParameterRow[]) {
    running.current?.abort()
    const run = new AbortController()
    running.current = run
    setFailure('')
    setBusy(true)
    // `allSettled` keeps the order of `rows`, which the index lookup below relies on, and lets the
    // other values through when one fails.
    const made = await Promise.allSettled(
      rows.map(({ parameter }) => makeParameterValue({ parameter, document }, run.signal)),
    )
    // Has to come before `setBusy(false)`, or an aborted run would end the busy state of the run
    // that replaced it.
    if (run.signal.aborted) return
    setBusy(false)
    const now = latest.current
    const changes = new Map<ParameterRow, { value: unknown }>()
    for (const [place, outcome] of made.entries()) {
      const row = rows[place]!
      // Both checks go by identity: a row object that was replaced counts as touched, just like a
      // removed one.
      const isUntouched = now.rows.includes(row) && valueIn(now, row) === valueIn(table, row)
      if (outcome.status === 'rejected') {
        // With several failures, the message of the last one stays.
        setFailure(errorText(outcome.reason) || t('debug.parameterTable.generationFailed'))
      } else if (isUntouched) changes.set(row, { value: outcome.value })
    }
    if (changes.size > 0) now.setValues(changes)
  }
  return { isBusy, failure, makeValues }
}
