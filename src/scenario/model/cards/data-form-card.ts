import type { Translate } from '../../../request/model/translate'
import type { ScenarioDataFlow } from '../flow/data-flow'

/** Asks the user for the values that a plan needs. */
export type DataFormCard = {
  type: 'data-form'
  cardId: string
  title: string
  description: string
  fields: {
    name: string
    label: string
    kind: 'text' | 'secret' | 'number' | 'boolean'
    required: true
    placeholder: string
    help: string
    defaultValue?: string
  }[]
  submitLabel: string
  submitted?: boolean
}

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
