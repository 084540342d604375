/*
 * Shows the flow of variables through a plan: first the names that the plan itself sets, then for
 * each step what it extracts and what it consumes, and last what is extracted but not used. The
 * links between steps come ready in the edges of the data flow. This view looks them up and puts
 * words to them.
 */
import { useTranslation } from 'react-i18next'
import type { Translate } from '../../request/model/translate'
import { ArrowLeft, Variable } from '../../ui-kit/icons'
import type { ScenarioDataFlow } from '../model/flow/data-flow'
import { collectPlaceholders } from '../model/flow/placeholders'
import type { ScenarioExtract } from '../model/plan/scenario-plan'
import { PlanStepHeading } from './plan-step-heading'

/**
 * Keyed by the "via" of an edge; the values are the ends of text keys under "scenario.". A new
 * kind of edge needs an entry here and a text.
 */
const sources = { extract: 'fromEarlierStep', initial: 'fromPlan', user: 'provided' }

/** Where each value comes from, and where it goes. */
export function PlanVariables({ plan }: { plan: ScenarioDataFlow }) {
  const { t } = useTranslation()
  const { definition, steps, edges, unused } = plan
  // Names only: the values that the plan sets are not shown here.
  const seeded = Object.keys(definition.variables ?? {})
  return (
    <>
      {seeded.length > 0 && (
        <p className="kr-scenario-seeded">
          {t('scenario.seeded')}
          {seeded.map((name) => (
            <span key={name} className="kr-scenario-chip">
              {name}
            </span>
          ))}
        </p>
      )}
      {steps.map(({ index, ref, raw }) => {
        const { extract = [], values } = raw.request ?? {}
        // Looks for placeholders in the values of the request, so these are the names that get a
        // line as consumed.
        const consumed = collectPlaceholders(values)
        return (
          <section key={index}>
            <PlanStepHeading value={ref} name={raw.name} />
            <ul className="kr-scenario-lines">
              {extract.map((each) => (
                <li key={each.name}>
                  <span className="kr-scenario-chip" data-tone="success">
                    <Variable aria-hidden="true" />
                    {each.name}
                  </span>
                  <ArrowLeft aria-hidden="true" className="kr-directional" />
                  <small>{extractSourceLabel(each, t)}</small>
                </li>
              ))}
              {consumed.map((name) => {
                // The step has to match as well as the name, since one variable can have different
                // sources: a token may be missing in step 0 and come from an earlier step in step
                // 1. Without an edge the line says that the user must provide it.
                const edge = edges.find(({ variable, toIndex }) => variable === name && toIndex === index)
                return (
                  <li key={`use-${name}`}>
                    <span
                      className="kr-scenario-chip"
                      data-tone={edge ? 'info' : 'danger'}
                    >{`{{${name}}}`}</span>
                    <small>{t(`scenario.${edge ? sources[edge.via] : 'userMustProvide'}`)}</small>
                  </li>
                )
              })}
              {extract.length + consumed.length === 0 && (
                <li>
                  <small>{t('scenario.noVariablesStep')}</small>
                </li>
              )}
            </ul>
          </section>
        )
      })}
      {unused.length > 0 && (
        <p className="kr-scenario-warning">
          {t('scenario.extractedNotConsumed', { names: unused.join(', ') })}
        </p>
      )}
    </>
  )
}

function extractSourceLabel(extract: ScenarioExtract, t: Translate): string {
  switch (extract.from) {
    case 'body':
      return extract.path || t('scenario.extractBodyFallback')
    case 'header':
      // The key may be missing; trimming then removes a blank that its empty place leaves at
      // either end of the text.
      return t('scenario.extractHeader', { key: extract.key ?? '' }).trim()
    // Whatever is neither body nor header is worded as the status.
    default:
      return t('scenario.extractStatus')
  }
}
