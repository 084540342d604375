import { restoreSecrets } from '../../chat/model/proposal/restore-secrets'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { assignPlanStepIds, type KnownPlan } from '../../scenario/model/plan/step-ids'

/** A changed plan with the secrets of the current one: the model has seen it without them, and writes what it saw. */
export function withSecretsOf(current: KnownPlan, proposed: ScenarioDefinition): ScenarioDefinition {
  const { steps, ...others } = assignPlanStepIds(current, proposed)
  return {
    ...restored(others, current),
    steps: steps.map((step) =>
      restored(
        step,
        current.steps.find(({ id }) => id === step.id),
      ),
    ),
  }
}

const restored = <Value>(proposed: Value, current: unknown): Value =>
  restoreSecrets([{ op: 'replace', path: [], value: proposed }], current)[0]!.value as Value
