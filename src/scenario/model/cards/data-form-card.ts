import type { Translate } from '../../../request/model/translate'
import type { ScenarioDataFlow } from '../flow/data-flow'

/** Asks the user for the values that a plan needs. */
export type DataFormCard = {
  type: 'data-form'
  cardId: string
  title: string
  description?: string
  fields: DataField[]
  submitLabel?: string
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
  help?: string
  /** What can be chosen from. */
  options?: { value: string; label: string }[]
  defaultValue?: DataValue
}

/** A text, the position of a switch, or all that was chosen. */
export type DataValue = string | boolean | string[]

/** Its texts stay in the language in which it was made. */
export const dataFormCard = (
  cardId: string,
  { dataInputs }: ScenarioDataFlow,
  t: Translate,
): DataFormCard => ({
  type: 'data-form',
  cardId,
  title: t('aiChat.scenarioFlow.formTitle'),
  description: t('aiChat.scenarioFlow.formDescription'),
  fields: dataInputs.map(({ name, label, kind, stepIndex, location, defaultValue }) => ({
    name,
    label,
    kind,
    required: true,
    placeholder: `{{${name}}}`,
    help: t('aiChat.scenarioFlow.formUsedAt', { step: stepIndex + 1, location }),
    ...(defaultValue && { defaultValue }),
  })),
  submitLabel: t('aiChat.scenarioFlow.formSubmit'),
})
