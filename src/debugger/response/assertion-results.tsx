/*
 * Turns the report of a script run into a list: first the assertions with their outcomes, then the
 * scripts that broke. The errors come from scriptErrors, so a script that threw before it could
 * assert anything still shows up. With neither of the two, an empty state leads to the script
 * settings through the focus context. Both views end with the button that opens the guide to
 * continuous integration.
 */
import { useContext } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { useCiGuideStore } from '../../platform/panels/ci-guide-store'
import type { ScriptReport, ScriptRun } from '../../request/model/script-report'
import { SettingFocusContext } from '../../request/setting-focus'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { Check, Code, ListChecks, Workflow, X } from '../../ui-kit/icons'
import './assertion-results.css'

/** The scripts that threw, in the order they ran. */
export const scriptErrors = ({ prerequest, test }: Pick<ScriptReport, 'prerequest' | 'test'>): ScriptRun[] =>
  [...prerequest, ...test].filter(({ error }) => error)

/** What the scripts of a request have tested, and where they broke. */
export function AssertionResults({ report }: { report?: ScriptReport | null }) {
  const { t } = useTranslation()
  const { open } = useContext(SettingFocusContext)
  const assertions = report?.assertions ?? []
  const errors = report ? scriptErrors(report) : []
  // An absent report and one with nothing in it look the same here. A single script error is
  // enough for the list, even with no assertions.
  if (assertions.length + errors.length === 0) {
    return (
      <EmptyState
        icon={<ListChecks />}
        title={t('assertionResults.noAssertionsTitle')}
        description={t('assertionResults.noAssertionsDescription')}
      >
        <Button size="xs" leadingIcon={<Code />} onClick={() => open('scripts')}>
          {t('debug.tabScripts')}
        </Button>
        <ContinuousIntegration />
      </EmptyState>
    )
  }
  return (
    <section className="kr-assertions" aria-label={t('assertionResults.scriptAssertions')}>
      {assertions.map(({ name, passed, skipped, error }, place) => {
        // Skipped is asked first, so an assertion that is both skipped and passed counts as
        // skipped. The word also picks the translated label and the data-outcome attribute.
        const outcome = skipped ? 'skipped' : passed ? 'passed' : 'failed'
        // The place is the key, so two assertions of the same name do not clash.
        return (
          <div key={place} data-outcome={outcome}>
            <strong>
              {outcome === 'passed' && <Check aria-hidden="true" />}
              {outcome === 'failed' && <X aria-hidden="true" />}
              {t(`assertionResults.${outcome}`)}
            </strong>
            {` · ${name}`}
            {error?.message && <pre>{error.message}</pre>}
          </div>
        )
      })}
      {errors.map(({ target, error }, place) => (
        <p key={place} role="alert">
          {said([target, error?.message].filter(Boolean).join(': '))}
        </p>
      ))}
      <ContinuousIntegration />
    </section>
  )
}

/** Whoever tests by hand wants it done with every change one day. */
function ContinuousIntegration() {
  // The store is read at the click, so this button does not render again when the guide changes.
  const { t } = useTranslation()
  return (
    <Button
      variant="ghost"
      size="xs"
      leadingIcon={<Workflow />}
      onClick={() => useCiGuideStore.getState().openGuide()}
    >
      {t('ci.title')}
    </Button>
  )
}
