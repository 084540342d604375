import { useState } from 'react'
import { documentRecords } from './document-records'
import { recordKey } from './record-store'
import { useFilledRecords } from './use-filled-records'

interface KeptForm<Value> {
  basis: string
  value: Value
}

/**
 * What somebody fills into a form that counts only once it is saved or started. When the application ends before that,
 * the form begins with it the next time.
 *
 * @param basis what the form is about, if that is more than it begins with: once that has changed, the form begins anew,
 * and what was filled in before is `older`, for whom that is work
 */
export function useKeptForm<Value>(
  documentId: string,
  name: string,
  initial: Value,
  basis: unknown = initial,
) {
  const key = recordKey(documentId, 'form', name)
  // A tool may be about another document than the one on the screen.
  const isFilled = useFilledRecords(documentId)
  const begin = () => {
    const about = JSON.stringify(basis) ?? ''
    const kept = documentRecords.get(key) as KeptForm<Value> | undefined
    const isOlder = kept !== undefined && kept.basis !== about
    return {
      key,
      isFilled,
      about,
      value: kept && !isOlder ? kept.value : initial,
      older: isOlder ? kept.value : undefined,
    }
  }
  const [state, setState] = useState(begin)
  if (state.key !== key || state.isFilled !== isFilled) setState(begin())
  return {
    value: state.value,
    older: state.older,
    change(value: Value) {
      setState({ ...state, value, older: undefined })
      documentRecords.keep(key, { basis: state.about, value } satisfies KeptForm<Value>)
    },
    /** It was saved, or given up. */
    forget() {
      if (documentRecords.get(key) !== undefined) documentRecords.keep(key, undefined)
    },
  }
}
