import type { VariableReference } from '../model/variable-references'

/** What marks a reference in a text: for its colour, and for who looks it up under the pointer. */
export const referenceAttributes = ({ name, variable }: VariableReference) => ({
  class: 'kr-variable-reference',
  'data-variable-name': name,
  'data-variable-defined': String(variable !== undefined),
  'data-variable-kind': variable?.type ?? 'unknown',
})
