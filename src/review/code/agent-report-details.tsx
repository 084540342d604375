/*
 * Renders a report as a collapsible block with the verdict in its summary, and the reason and any
 * tests, as indented JSON, inside.
 */
import { useTranslation } from 'react-i18next'
import type { AgentReportResult } from '../model/agent-report'
import './agent-report-details.css'

/**
 * Last parts of translation keys: false_positive is looked up as qualityReview.dismissed.
 */
const assessmentTexts = { confirmed: 'confirmed', false_positive: 'dismissed', uncertain: 'pending' }

/** An agent's verdict on a finding. */
export function AgentReportDetails({ report: { assessment, reason, tests } }: { report: AgentReportResult }) {
  const { t } = useTranslation()
  return (
    <details className="kr-agent-report">
      <summary>
        {t('qualityReview.reportDetails')} · {t(`qualityReview.${assessmentTexts[assessment]}`)}
      </summary>
      <p dir="auto">{reason}</p>
      {tests && tests.length > 0 && <pre>{JSON.stringify(tests, null, 2)}</pre>}
    </details>
  )
}
