/*
 * Shows one document's database design for one dialect, starts new runs and lets the design update
 * itself. The key built from document id and dialect ties it together: the saved design, the
 * current run, its error and its omission are all looked up under it. The button calls runDesign
 * directly, while useAutomaticDesign calls it after a pause once the saved record has autoUpdate
 * on. That flag is set by the switch in Upkeep, which writes it to the designs store, from where
 * it comes back through the saved record.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { useFrozenDocuments } from '../../documents/use-document-store'
import { activeDocument, isBlank } from '../../documents/workspace-document'
import { WorkspaceDocumentSelect } from '../../documents/workspace-document-select'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { Database, SlidersHorizontal, Sparkles } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { Switch } from '../../ui-kit/switch'
import type { DialectId } from '../core/sql/dialects'
import { DialectControl } from '../dialect-control'
import type { DesignRecord } from './design-history'
import { DesignProgress } from './design-progress'
import { forgetSent, runDesign, stopDesign, useDesignRuns } from './design-runs'
import { designKey, useDataModelDesignsStore } from './designs-store'
import { useAutomaticDesign } from './use-automatic-design'
import { useIsStale } from './use-is-stale'
import { VersionHistory } from './version-history'
import './quick-sql.css'

interface QuickSqlProps {
  documentId: string
  dialect: DialectId
  /**
   * The caller owns the dialect. Another one gives another key, and with it another saved design,
   * run and error.
   */
  onDialect: (dialect: DialectId) => void
  /** Shows the tables themselves. */
  onAdvanced: () => void
}

/** A database for the API by one button, and how it has grown with the API. Mount it anew for each design. */
export function QuickSql({ documentId, dialect, onDialect, onAdvanced }: QuickSqlProps) {
  const { t } = useTranslation()
  const key = designKey(documentId, dialect)
  const saved = useDataModelDesignsStore(({ designs }) => designs[key])
  // Runs live in a store under the key and not in this component, so a run that is still going
  // shows again after a new mount.
  const run = useDesignRuns(({ running }) => running[key])
  const error = useDesignRuns(({ errors }) => errors[key])
  const omission = useDesignRuns(({ omissions }) => omissions[key])
  // Reads the active document and not one looked up by documentId, so the button is enabled by the
  // text of whichever document is active.
  const hasNoText = useFrozenDocuments((state) => isBlank(activeDocument(state)?.value ?? ''))
  const isStale = useIsStale(saved)
  const isBusy = run !== undefined
  // Without a saved design autoUpdate counts as off in there, so the first design comes from the
  // button.
  useAutomaticDesign(documentId, dialect, saved)

  return (
    <>
      <div className="kr-tool-bar">
        <WorkspaceDocumentSelect />
        <DialectControl value={dialect} onChange={onDialect} />
        <span />
        <Button size="xs" variant="ghost" leadingIcon={<SlidersHorizontal />} onClick={onAdvanced}>
          {t('database.quick.structure')}
        </Button>
        <Button
          size="xs"
          variant="primary"
          leadingIcon={<Sparkles />}
          loading={isBusy}
          disabled={hasNoText}
          onClick={() => void runDesign(documentId, dialect)}
        >
          {t(isBusy ? 'database.design.generating' : `database.quick.${saved ? 'refresh' : 'generate'}`)}
        </Button>
      </div>
      {saved && <Upkeep storeKey={key} saved={saved} isBusy={isBusy} isStale={isStale} />}
      {run && <DesignProgress run={run} onCancel={() => stopDesign(key)} />}
      {error && <Notice variant="danger">{error}</Notice>}
      {omission && !isBusy && <Notice variant="info">{omission}</Notice>}
      {saved ? (
        <VersionHistory saved={saved} dialect={dialect} storeKey={key} isBusy={isBusy} />
      ) : (
        <EmptyState
          icon={<Database />}
          title={t('database.quick.title')}
          description={
            <>
              {t('database.quick.emptyHint')}
              <br />
              {t('database.quick.privacy')}
            </>
          }
        />
      )}
    </>
  )
}

interface UpkeepProps {
  storeKey: string
  saved: DesignRecord
  isBusy: boolean
  /**
   * Counts only between runs: the status text tests isBusy first, so a stale design that is being
   * redone reads as updating.
   */
  isStale: boolean
}

/** Whether the design keeps up with the document, by itself or not. */
function Upkeep({ storeKey, saved: { autoUpdate }, isBusy, isStale }: UpkeepProps) {
  const { t } = useTranslation()
  // Ties the label to the switch and, with "hint" added, the small text to it as its description.
  const id = useId()
  const setAutomatic = (isOn: boolean) => {
    // Comes before the store changes. The new autoUpdate value makes the effect of
    // useAutomaticDesign run again, and that effect skips a text for which wasSent still holds.
    forgetSent(storeKey)
    useDataModelDesignsStore.getState().setAutomatic(storeKey, isOn)
  }
  return (
    <div className="kr-design-upkeep">
      <label htmlFor={id}>
        <Switch
          id={id}
          size="xs"
          checked={autoUpdate}
          onChange={setAutomatic}
          label={t('database.quick.auto')}
          aria-describedby={`${id}hint`}
        />
        <span>
          {t('database.quick.auto')}
          <small id={`${id}hint`}>{t('database.quick.autoHint')}</small>
        </span>
      </label>
      <strong role="status" data-stale={(isStale && !isBusy) || undefined}>
        {t(`database.quick.${isBusy ? 'updating' : isStale ? 'stale' : 'synced'}`)}
      </strong>
    </div>
  )
}
