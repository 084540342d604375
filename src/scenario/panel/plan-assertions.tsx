import { Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { Translate } from '../../request/model/translate'
import type { ScenarioDataFlow } from '../model/flow/data-flow'
import type { ScenarioAssertion } from '../model/plan/scenario-plan'
import { PlanStepHeading } from './plan-step-heading'

/** What must hold for the answer to each step. */
export function PlanAssertions({ plan }: { plan: ScenarioDataFlow }) {
  const { t } = useTranslation()
  return plan.steps.map(({ index, ref, raw }) => {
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

/** Its name, and what it compares unless the name says that already. */
function assertionText(assertion: ScenarioAssertion, t: Translate): string {
  const label = assertionLabel(assertion, t)
  return assertion.name && assertion.name !== label ? `${assertion.name}: ${label}` : label
}

export function assertionLabel(assertion: ScenarioAssertion, t: Translate): string {
  const say = (key: string, values?: object) => t(`scenario.${key}`, { ...values })
  switch (assertion.assert) {
    case 'status':
      return assertion.value === undefined
        ? say('assertStatusSet')
        : say('assertStatus', { value: assertion.value })
    case 'header': {
      const { key = '', contains } = assertion
      return contains ? say('assertHeaderContains', { key, contains }) : say('assertHeaderExists', { key })
    }
    case 'bodyContains':
      return say('assertBodyContains', { contains: assertion.contains ?? '' })
    case 'bodyEquals':
      return say('assertBodyEquals')
    case 'jsonPath': {
      const { path = '$', exists, equals } = assertion
      if (exists === false) return say('assertPathNotExist', { path })
      if (equals === undefined) return say('assertPathExists', { path })
      return say('assertPathEquals', { path, value: JSON.stringify(equals) })
    }
    case 'responseTime':
      return say('assertResponseTime', { max: assertion.max ?? 0 })
    default:
      return (assertion as { name?: string }).name || say('assertionFallback')
  }
}
