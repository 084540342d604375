/*
 * Lists the checks of a plan under the heading of the step they belong to. The assertions come
 * from the raw step, their wording from assertionText. No result is read here: the mark is the
 * same on each line.
 */
import { useTranslation } from 'react-i18next'
import { Check } from '../../ui-kit/icons'
import type { ScenarioDataFlow } from '../model/flow/data-flow'
import { assertionText } from './assertion-text'
import { PlanStepHeading } from './plan-step-heading'

/** What must hold for the answer to each step. */
export function PlanAssertions({ plan }: { plan: ScenarioDataFlow }) {
  const { t } = useTranslation()
  return plan.steps.map(({ index, ref, raw }) => {
    // A step without a request and one without assertions both end with the empty list and its
    // notice.
    const { assertions = [] } = raw.request ?? {}
    return (
      <section key={index}>
        <PlanStepHeading value={ref} name={raw.name} />
        <ul className="kr-scenario-lines">
          {assertions.map((assertion, at) => (
            <li key={at} data-status="passed">
              <Check aria-hidden="true" />
              <span>{assertionText(assertion, t)}</span>
            </li>
          ))}
          {assertions.length === 0 && (
            <li>
              <small>{t('scenario.noAssertions')}</small>
            </li>
          )}
        </ul>
      </section>
    )
  })
}
