import { useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { useCodeScanDialogOpenStore } from '../platform/panels/code-scan-dialog-store'

/** A menu or a command line asks for the code scan with "?scan=code" in the address. */
export function useCodeScanRequest(): void {
  const [query, setQuery] = useSearchParams()
  const isAsked = query.get('scan') === 'code'
  useEffect(() => {
    if (!isAsked) return
    useCodeScanDialogOpenStore.getState().setOpen(true)
    const rest = new URLSearchParams(query)
    rest.delete('scan')
    setQuery(rest, { replace: true })
  }, [isAsked])
}
