import { useState } from 'react'
import { editorVariables } from '../model/editor-variables'
import { variables } from './samples'

declare global {
  /** What the owner of the shown editor holds: from the console, for a test, for a measurement. */
  var owned: unknown
  /** What the slow owner was told. */
  var heard: string[]
}

export function useOwned<Value>(first: Value) {
  const [value, setValue] = useState(first)
  globalThis.owned = value
  return [value, setValue] as const
}

export const offered = editorVariables(variables, 'https://api.example.com/v1')
