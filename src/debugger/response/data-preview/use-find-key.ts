import { type RefObject, useEffect } from 'react'
import { latinKey } from '../../../base/latin-key'

const otherFields = 'input, textarea, select, [contenteditable="true"], .kr-code-editor'

/** Ctrl+F leads to a field while it can be seen, unless the user is in another one, which may search by itself. */
export function useFindKey(field: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent) {
      const isFind = latinKey(event) === 'f' && (event.ctrlKey || event.metaKey) && !event.altKey
      const other = (event.target as Element).closest?.(otherFields)
      if (!isFind || event.defaultPrevented || !field.current?.checkVisibility()) return
      if (other && other !== field.current) return
      event.preventDefault()
      field.current.focus()
      field.current.select()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [field])
}
