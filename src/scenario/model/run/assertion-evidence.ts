import type { ScenarioDefinition } from '../plan/scenario-plan'
import { evidenceOf } from './check-assertion'
import type { CheckedAssertion, ReportStep, ScenarioReport } from './scenario-report'

/** The report with what was expected and what came for each failed check whose runner has not said so itself. */
export const addAssertionEvidence = (report: ScenarioReport, plan: ScenarioDefinition): ScenarioReport => ({
  ...report,
  steps: report.steps.map((step) => withEvidence(step, plan)),
})

function withEvidence(step: ReportStep, plan: ScenarioDefinition): ReportStep {
  const { response, durationMs, assertions, variablesAfter = {} } = step
  const planned = plan.steps[step.index]?.request?.assertions ?? []
  if (!response || !assertions) return step

  const add = (assertion: CheckedAssertion): CheckedAssertion => {
    if (assertion.passed || assertion.evidence) return assertion
    const isNamesake = ({ name }: { name: string }) => name === assertion.name
    const [check, ...others] = planned.filter(isNamesake)
    // Of two with one name nobody knows which has failed.
    if (!check || others.length > 0 || assertions.filter(isNamesake).length > 1) return assertion
    try {
      const evidence = evidenceOf(check, { response, durationMs }, (name) => variablesAfter[name])
      return { ...assertion, evidence }
    } catch {
      // Its path can't be followed, as its error says.
      return assertion
    }
  }
  const added = assertions.map(add)
  return added.every((assertion, index) => assertion === assertions[index])
    ? step
    : { ...step, assertions: added }
}
