import { findBraces, isGenerated } from '../../base/names-in-braces'
import type { EditorVariable } from './editor-variables'

/** A mention of a variable in a text. */
export interface VariableReference {
  name: string
  /** Offsets in the text, braces included. */
  from: number
  to: number
  /** Absent when nobody defines it. */
  variable?: EditorVariable
}

const madeUp = (name: string): EditorVariable | undefined =>
  isGenerated(name) ? { name, type: 'generated' } : undefined

export const isPartOfRequest = ({ type }: EditorVariable): boolean => type === 'request'

export function findReferences(text: string, variables: readonly EditorVariable[]): VariableReference[] {
  if (!text.includes('{')) return []
  const find = (name: string, isPart: boolean) =>
    variables.findLast((candidate) => candidate.name === name && isPartOfRequest(candidate) === isPart)
  const named = findBraces(text).map((found) => ({
    ...found,
    variable: find(found.name, false) ?? madeUp(found.name),
  }))
  // A single pair of braces is no reference unless the request has such a part.
  const parts = Array.from(text.matchAll(/(?<!\{)\{([^{}\s]+)\}/g), ({ 0: written, 1: name, index }) => ({
    name: name!,
    from: index,
    to: index + written.length,
    variable: find(name!, true),
  })).filter(({ variable }) => variable)
  return [...named, ...parts].sort((a, b) => a.from - b.from)
}

const isMadeUp = ({ type }: EditorVariable): number => Number(type === 'generated')

export interface VariableCompletion {
  /** What is replaced: the name so far, and closing braces that stand there already. */
  from: number
  to: number
  options: { variable: EditorVariable; insert: string }[]
}

/** What may follow an opened brace before the caret. */
export function completeReference(
  text: string,
  caret: number,
  variables: readonly EditorVariable[],
): VariableCompletion | undefined {
  // Only names in double braces hold blanks.
  const opened = /(\{\{)\s*([^{}\n]*)$|(?<!\{)(\{)([^{}\s]*)$/.exec(text.slice(0, caret))
  if (!opened) return undefined
  const opener = opened[1] ?? opened[3]!
  const typed = opened[2] ?? opened[4]!
  const closer = '}'.repeat(opener.length)
  const standing = new RegExp(`^}{0,${closer.length}}`).exec(text.slice(caret))![0].length
  const query = typed.toLowerCase()
  const named = new Map(
    variables
      .filter((variable) => isPartOfRequest(variable) === (opener === '{'))
      .map((variable) => [variable.name, variable]),
  )
  const place = ({ name }: EditorVariable) => name.toLowerCase().indexOf(query)
  const options = [...named.values()]
    .filter((variable) => place(variable) >= 0)
    // Whoever types "ba" rather means "baseUrl" than "database", and who has variables one of them.
    .sort((a, b) => Number(place(a) > 0) - Number(place(b) > 0) || isMadeUp(a) - isMadeUp(b))
    .map((variable) => ({ variable, insert: variable.name + closer }))
  return options.length > 0 ? { from: caret - typed.length, to: caret + standing, options } : undefined
}
