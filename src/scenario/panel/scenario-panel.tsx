import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { downloadText } from '../../platform/files/download'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { Database, Download, FileChartColumn, ListChecks, Variable, X } from '../../ui-kit/icons'
import { jsonText } from '../model/report/json-text'
import type { ScenarioReport } from '../model/run/scenario-report'
import { useReportExportStore } from '../report/report-export-store'
import { PlanAssertions } from './plan-assertions'
import { PlanData } from './plan-data'
import { PlanVariables } from './plan-variables'
import { ReportView } from './report-view'
import './scenario-panel.css'
import type { ScenarioPayload } from './scenario-payload'

const looks = {
  data: { title: 'titleData', Icon: Database },
  variables: { title: 'titleVariables', Icon: Variable },
  assertions: { title: 'titleAssertions', Icon: ListChecks },
  report: { title: 'titleReport', Icon: FileChartColumn },
}

interface ScenarioPanelProps {
  payload: ScenarioPayload
  onClose: () => void
}

/** The large view behind the cards of a scenario. */
export default function ScenarioPanel({ payload, onClose }: ScenarioPanelProps) {
  const { t } = useTranslation()
  const { title, Icon } = looks[payload.kind]
  const [region, setRegion] = useState<HTMLElement | null>(null)
  return (
    <section className="kr-scenario-panel" aria-label={t(`scenario.${title}`)}>
      <header>
        <Icon aria-hidden="true" />
        <h2>{t(`scenario.${title}`)}</h2>
        {payload.kind === 'report' && <DownloadMenu report={payload.report} />}
        <IconButton icon={<X />} label={t('scenario.closePreview')} onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: whoever has no pointer scrolls with the keys */}
      <div key={payload.kind} ref={setRegion} tabIndex={0}>
        {payload.kind === 'data' && <PlanData {...payload} />}
        {payload.kind === 'variables' && <PlanVariables plan={payload.plan} />}
        {payload.kind === 'assertions' && <PlanAssertions plan={payload.plan} />}
        {payload.kind === 'report' && region && <ReportView report={payload.report} region={region} />}
      </div>
    </section>
  )
}

function DownloadMenu({ report }: { report: ScenarioReport }) {
  const { t } = useTranslation()
  const label = t('scenario.downloadReport')
  return (
    <DropdownMenu
      trigger={<IconButton icon={<Download />} label={label} />}
      ariaLabel={label}
      placement="bottom-end"
      minWidth={160}
      items={[
        { value: 'json', label: t('scenario.downloadJson') },
        { value: 'html', label: t('scenario.downloadHtmlReport') },
      ]}
      onSelect={(format) => {
        if (format === 'html') useReportExportStore.getState().openExport(report)
        else downloadText(reportJsonFileName(report.name), jsonText(report), 'application/json')
      }}
    />
  )
}

export function reportJsonFileName(name: string): string {
  const words = name.toLowerCase().replace(/[^a-z\d]+/g, '-')
  return `${words.replace(/^-|-$/g, '') || 'scenario'}-report.json`
}
