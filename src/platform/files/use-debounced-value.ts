import { useEffect, useState } from 'react'

/** Follows a value after a pause. Another `resetKey` means another subject: its value counts at once. */
export function useDebouncedValue<Value>(value: Value, delayMs = 150, resetKey?: unknown): Value {
  const [settled, setSettled] = useState({ value, resetKey })
  const isOther = !Object.is(settled.resetKey, resetKey)
  if (isOther) setSettled({ value, resetKey })

  useEffect(() => {
    const timer = setTimeout(() => setSettled({ value, resetKey }), delayMs)
    return () => clearTimeout(timer)
  }, [value, delayMs, resetKey])
  return isOther ? value : settled.value
}
