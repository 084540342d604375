import { useState } from 'react'

/** Another number for each other value. As a key it lets what is shown of a new one begin anew. */
export function useVersion(value: unknown): number {
  const [known, setKnown] = useState({ value, version: 0 })
  if (known.value !== value) setKnown({ value, version: known.version + 1 })
  return known.version
}
