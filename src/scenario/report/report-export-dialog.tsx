import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Download } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { useIsMounted } from '../../ui-kit/use-is-mounted'
import { type ReportLanguage, reportLanguages } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'
import { languageNamed } from './language-named'
import { useReportExportStore } from './report-export-store'
import { downloadReport } from './report-file'
import './report-export-dialog.css'

/** Saves a report as a page, in a language of the reader's. */
export function ReportExportDialog() {
  const { report, language, close } = useReportExportStore()
  return report && <OpenDialog report={report} proposed={language} close={close} />
}

interface OpenDialogProps {
  report: ScenarioReport
  proposed: ReportLanguage
  close: () => void
}

function OpenDialog({ report, proposed, close }: OpenDialogProps) {
  const { t } = useTranslation()
  const group = useId()
  const [language, setLanguage] = useState<ReportLanguage | 'other'>(proposed)
  const [typed, setTyped] = useState('')
  const [saving, setSaving] = useState<'under way' | 'failed'>()
  const isOther = language === 'other'
  const wanted = isOther ? languageNamed(typed) : language

  /** Whoever has closed it may have opened it for another report. */
  const isOpen = useIsMounted()

  async function save() {
    setSaving('under way')
    try {
      await downloadReport(report, wanted ?? 'en-US', () => isOpen.current)
      if (isOpen.current) close()
    } catch {
      setSaving('failed')
    }
  }

  const choice = (value: ReportLanguage | 'other', label: string) => (
    <label key={value}>
      <input
        type="radio"
        name={group}
        checked={value === language}
        onChange={() => {
          setLanguage(value)
          setTyped('')
        }}
      />
      {label}
    </label>
  )
  return (
    <Modal
      open
      onClose={close}
      bodyClassName="kr-report-export"
      title={t('scenario.exportReportTitle')}
      description={t('scenario.exportReportDescription')}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            leadingIcon={<Download />}
            loading={saving === 'under way'}
            disabled={isOther && !typed.trim()}
            onClick={() => void save()}
          >
            {t('scenario.exportSubmit')}
          </Button>
        </>
      }
    >
      <fieldset className="kr-report-languages">
        <legend>{t('scenario.exportLanguage')}</legend>
        {reportLanguages.map(({ code, label }) => choice(code, label))}
        {choice('other', t('scenario.exportOtherLanguage'))}
      </fieldset>
      {isOther && (
        <TextInput
          autoFocus
          value={typed}
          aria-label={t('scenario.exportOtherLanguage')}
          placeholder={t('scenario.exportOtherPlaceholder')}
          onChange={(event) => setTyped(event.target.value)}
        />
      )}
      {isOther && typed.trim() && (
        <Notice variant={wanted ? 'info' : 'warning'}>
          {wanted
            ? t('scenario.exportIn', { language: reportLanguages.find(({ code }) => code === wanted)!.label })
            : t('scenario.exportInEnglish', { language: typed.trim() })}
        </Notice>
      )}
      {saving === 'failed' && <Notice variant="danger">{t('scenario.exportFailed')}</Notice>}
    </Modal>
  )
}
