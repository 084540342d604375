import { useLayoutEffect, useRef, useState } from 'react'

type Callbacks = Record<string, ((...args: never[]) => unknown) | undefined>

/** The same functions at each drawing, which call the latest ones: what gets them need not be drawn again. */
export function useSteadyCallbacks<Given extends Callbacks>(
  callbacks: Given,
): { [Name in keyof Given]-?: NonNullable<Given[Name]> } {
  const latest = useRef(callbacks)
  useLayoutEffect(() => {
    latest.current = callbacks
  })
  const [steady] = useState(() =>
    Object.fromEntries(
      Object.keys(callbacks).map((name) => [name, (...args: never[]) => latest.current[name]?.(...args)]),
    ),
  )
  return steady as ReturnType<typeof useSteadyCallbacks<Given>>
}
