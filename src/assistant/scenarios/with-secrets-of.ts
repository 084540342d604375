import { inBraces } from '../../base/names-in-braces'
import { restoreSecrets } from '../../chat/model/proposal/restore-secrets'
import { removed } from '../../openapi/secrets/stand-in'
import type { DataRow, ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { assignPlanStepIds, type KnownPlan } from '../../scenario/model/plan/step-ids'

/**
 * A changed plan with the secrets of the current one: the model has seen it without them, and writes what it saw. One
 * that can't be told becomes a variable, for which the user is asked.
 */
export function withSecretsOf(current: KnownPlan, proposed: ScenarioDefinition): ScenarioDefinition {
  const { steps, data, ...others } = assignPlanStepIds(current, proposed)
  const { variables = {}, ...meta } = restored(others, current, (text) => text)
  // Without a value it is asked for by its own name.
  const known = Object.entries(variables).filter(([, value]) => !value.includes(removed))
  return {
    ...meta,
    ...(known.length > 0 && { variables: Object.fromEntries(known) }),
    ...(data && { data: rowsWith(data, current.data) }),
    steps: steps.map((step) => {
      const before = current.steps.find(({ id }) => id === step.id)
      const { request: { data: rows, ...request } = {}, ...rest } = step
      const whole = restored({ ...rest, ...(step.request && { request }) }, before)
      return rows
        ? { ...whole, request: { ...whole.request, data: rowsWith(rows, before?.request?.data) } }
        : whole
    }),
  }
}

/** Each row may hold somebody else's secret. */
const rowsWith = (rows: readonly DataRow[], before: unknown): DataRow[] =>
  restored([...rows], before, (text) => text).map((row, index) => {
    const open = Object.values(row).find((cell) => cell && !cell.includes(removed)) ?? String(index + 1)
    const filled = Object.entries(row).map(([name, cell]) => [name, asked(cell, `${name} ${open}`)])
    return Object.fromEntries(filled) as DataRow
  })

const asked = (text: string, name: string): string => text.replaceAll(removed, inBraces(name))

const restored = <Value>(proposed: Value, current: unknown, otherwise = asked): Value =>
  restoreSecrets([{ op: 'replace', path: [], value: proposed }], current, otherwise)[0]!.value as Value
