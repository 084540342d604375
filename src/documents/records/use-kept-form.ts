import { useState } from 'react'
import { documentRecords } from './document-records'
import { recordKey } from './record-store'

interface KeptForm<Value> {
  basis: string
  value: Value
}

/**
 * What somebody fills into a form that counts only once it is saved. When the application ends before that, the form
 * begins with it the next time.
 *
 * @param basis what the form is about, if that is more than it begins with: once that has changed, nobody wants the rest
 */
export function useKeptForm<Value>(
  documentId: string,
  name: string,
  initial: Value,
  basis: unknown = initial,
) {
  const key = recordKey(documentId, 'form', name)
  const [about] = useState(() => JSON.stringify(basis) ?? '')
  const [value, setValue] = useState(() => {
    const kept = documentRecords.get(key) as KeptForm<Value> | undefined
    return kept?.basis === about ? kept.value : initial
  })
  return {
    value,
    change(next: Value) {
      setValue(next)
      documentRecords.keep(key, { basis: about, value: next } satisfies KeptForm<Value>)
    },
    /** It was saved, or given up. */
    forget() {
      if (documentRecords.get(key) !== undefined) documentRecords.keep(key, undefined)
    },
  }
}
