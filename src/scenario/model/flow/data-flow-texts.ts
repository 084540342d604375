/*
 * Puts an analysed data flow into words for two readers: a model that is to change the plan, and a
 * user whose changed plan has lost a value. Both functions only read the analysis, whose step
 * indexes start at zero, while the steps in the texts start at one.
 */
import type { Translate } from '../../../request/model/translate'
import type { DataFlowEdge, DataProducer, ScenarioDataFlow } from './data-flow'

/** What a model is told, so that a change keeps the chains whole. */
export function dataFlowPromptBlock({ producers, edges, dataInputs, unused }: ScenarioDataFlow): string {
  // Matches the step as well as the name, so that producers of the same name don't share their
  // users. Without any user the result is empty, which the lines below show as unused.
  const usersOf = ({ name, stepIndex }: DataProducer): string =>
    edges
      .filter(({ variable, fromIndex }) => variable === name && fromIndex === stepIndex)
      .map(consumerText)
      .join(', ')
  // toSorted is stable and works on a copy, so answers keep their order and the analysis stays
  // unchanged.
  const lines = producers
    // Answers come first, in the order of the steps.
    .toSorted((one, other) => Number(one.via === 'initial') - Number(other.via === 'initial'))
    .map((producer) => {
      const users = usersOf(producer)
      // A seeded variable belongs to no step, so it gets a line without a step number. Returning
      // here also leaves only extracts for sourceText.
      if (producer.via === 'initial') {
        return `- seeded variable "${producer.name}"${users ? ` -> ${users}` : ' (unused)'}`
      }
      const use = users ? ` -> consumed by ${users}` : ' (currently unused)'
      return `- step ${producer.stepIndex + 1} produces "${producer.name}" from ${sourceText(producer)}${use}`
    })
  if (dataInputs.length > 0) {
    const inputs = dataInputs.map(
      ({ name, stepIndex, location }) => `"${name}" (step ${stepIndex + 1} ${location})`,
    )
    lines.push(`- user must provide: ${inputs.join(', ')}`)
  }
  if (unused.length > 0) lines.push(`- extracted but unused: ${unused.join(', ')}`)
  return lines.length > 0
    ? ['DATA FLOW (host-verified; preserve these chains):', ...lines].join('\n')
    : 'DATA FLOW: no variable chaining yet.'
}

const consumerText = ({ toIndex, location }: DataFlowEdge): string => `step ${toIndex + 1} ${location}`

/**
 * A header without a key gives just "response header", and a body without a path means the whole
 * of it, "$".
 */
function sourceText({ from, key, path }: Extract<DataProducer, { via: 'extract' }>): string {
  if (from === 'header') return `response header ${key ?? ''}`.trim()
  return from === 'status' ? 'response status' : `response body ${path ?? '$'}`
}

/** What the user is told of the values that a changed plan has lost. */
export function findDataFlowRegressions(
  before: ScenarioDataFlow,
  after: ScenarioDataFlow,
  t: Translate,
): string[] {
  // Compares by name alone: a variable that was already missing somewhere is not reported, even if
  // another step now lacks it too.
  const known = new Set(before.missing.map(({ name }) => name))
  return after.missing
    .filter(({ name }) => !known.has(name))
    .map(({ name, stepIndex, location }) => {
      const ref = after.steps.find(({ index }) => index === stepIndex)?.ref ?? ''
      return t('aiChat.scenarioFlow.flowIssue', { name, step: `${stepIndex + 1} ${ref}`.trim(), location })
    })
}
