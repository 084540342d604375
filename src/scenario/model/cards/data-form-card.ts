import type { DataInput, ScenarioDataFlow } from '../flow/data-flow'

/** Asks the user for the values that a plan needs. */
export type DataFormCard = {
  type: 'data-form'
  cardId: string
  fields: DataField[]
  /** What was typed is not kept. */
  submitted?: boolean
  /** The plan that asks. */
  planCardId?: string
}

export type DataField = {
  name: string
  label: string
  kind: 'text' | 'textarea' | 'secret' | 'number' | 'boolean' | 'select' | 'multiselect'
  required?: boolean
  placeholder?: string
  /** Where a plan needs it. */
  usedAt?: { step: number; location: string }
  /** What can be chosen from. */
  options?: { value: string; label: string }[]
  defaultValue?: DataValue
}

/** A text, the position of a switch, or all that was chosen. */
export type DataValue = string | boolean | string[]

export const dataFormCard = (
  cardId: string,
  { dataInputs, givenInputs }: ScenarioDataFlow,
): DataFormCard => ({
  type: 'data-form',
  cardId,
  fields: [...dataInputs, ...givenInputs].map((input) => fieldFor(input, dataInputs.includes(input))),
})

/** One that has its value stays empty, and takes another. */
function fieldFor(input: DataInput, required: boolean): DataField {
  const { name, label, kind, stepIndex, location, defaultValue } = input
  return {
    name,
    label,
    kind,
    required,
    placeholder: `{{${name}}}`,
    usedAt: { step: stepIndex + 1, location },
    ...(defaultValue && { defaultValue }),
  }
}
