/*
 * Lists the versions of a saved design and shows the selected one, with actions to restore,
 * confirm and export. The selection, the base of the comparison and the view are state of this
 * component, and VersionContent draws from them. Restoring and confirming write to the designs
 * store under storeKey. The base belongs to a selection, so it is set back whenever another
 * version is chosen.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { timeText } from '../../locales/written'
import { downloadText } from '../../platform/files/download'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { CircleCheck, Download, GitCompareArrows, Undo2 } from '../../ui-kit/icons'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { designChanges } from '../core/design/design-changes'
import type { DialectId } from '../core/sql/dialects'
import { type DesignRecord, type DesignRevision, designRevisions } from './design-history'
import { useDataModelDesignsStore } from './designs-store'
import { VersionContent, type VersionView } from './version-content'

interface VersionHistoryProps {
  saved: DesignRecord
  dialect: DialectId
  /**
   * Must be the key under which saved is stored, since save and confirmBaseline write there.
   */
  storeKey: string
  /**
   * Only restoring is blocked during a run; looking, exporting and confirming stay possible.
   */
  isBusy: boolean
}

/** The versions of a design, the newest one first, and the one that was chosen. */
export function VersionHistory(props: VersionHistoryProps) {
  const { saved, dialect, storeKey, isBusy } = props
  const { t } = useTranslation()
  const revisions = useMemo(() => designRevisions(saved), [saved])
  // Counts the changes of each version from the one before it; the first has none before it and is
  // compared with undefined. The counts are in the order of revisions, which is why the list below
  // is mapped first and reversed afterwards.
  const changeCounts = useMemo(
    () => revisions.map(({ plan }, index) => designChanges(revisions[index - 1]?.plan, plan).length),
    [revisions],
  )
  // Undefined follows the newest version, so a new one shows up at once. A click stores an id,
  // even that of the newest, and the view then stays on that version when another one arrives.
  const [selectedId, select] = useState<string>()
  const [base, setBase] = useState('previous')
  const [view, setView] = useState<VersionView>('er')
  // Relies on designRevisions giving at least one version.
  const newest = revisions.at(-1)!
  // Falls back to the newest if the chosen id is no longer among the versions.
  const selected = revisions.find(({ id }) => id === selectedId) ?? newest
  // Compares the objects themselves, which works because both come from the same array.
  // VersionContent does the same to decide on the baseline option.
  const isNewest = selected === newest

  /** As the newest version: the one that it replaces stays among them. */
  const restore = () => {
    // Reads the text at the moment of the click, without making this component render on each
    // change of the document.
    const text = activeDocument(useDocumentStore.getState())?.value ?? ''
    useDataModelDesignsStore.getState().save(storeKey, selected.plan, text)
    // Back to following the newest version, which is the restored one after saving.
    select(undefined)
    setBase('previous')
  }
  const exportHistory = () => {
    const { baselineRevisionId } = saved
    // Holds all versions with their whole plans, in the order of revisions. JSON.stringify drops
    // baselineRevisionId if it is undefined.
    const text = JSON.stringify({ dialect, history: revisions, baselineRevisionId }, null, 2)
    downloadText(`database_history_${dialect}.json`, text, 'application/json')
  }

  return (
    <div className="kr-design-history">
      <nav aria-label={t('database.history.title')}>
        <header>
          <h2>{t('database.history.title')}</h2>
          <IconButton icon={<Download />} label={t('database.history.export')} onClick={exportHistory} />
        </header>
        <ol>
          {revisions
            .map((revision, index) => (
              <li key={revision.id}>
                <button
                  type="button"
                  aria-current={revision === selected || undefined}
                  onClick={() => {
                    select(revision.id)
                    // The old base may not fit the new choice. With V4 compared to V3, choosing V2
                    // would leave a base that isn't older, and comparedPlan would find nothing.
                    setBase('previous')
                  }}
                >
                  <strong>
                    {nameOf(revision)}
                    {revision.id === saved.baselineRevisionId && (
                      <small>{t('database.history.executed')}</small>
                    )}
                  </strong>
                  <time dateTime={revision.createdAt}>{timeOf(revision)}</time>
                  <span>
                    {t('database.history.tables', { count: revision.plan.tables.length })}
                    {' · '}
                    {t('database.history.changes', { count: changeCounts[index] })}
                  </span>
                </button>
              </li>
            ))
            .reverse()}
        </ol>
      </nav>
      <section aria-labelledby="kr-design-version">
        <header>
          <h2 id="kr-design-version">{nameOf(selected)}</h2>
          <time dateTime={selected.createdAt}>{timeOf(selected)}</time>
          <SegmentedControl
            ariaLabel={t('database.history.view')}
            value={view}
            onValueChange={(next) => setView(next as VersionView)}
            options={[
              { value: 'er', label: t('database.model.modeEr') },
              { value: 'changes', label: t('database.history.compare') },
              { value: 'create', label: t('database.quick.create') },
              { value: 'upgrade', label: t('database.quick.upgrade') },
            ]}
          />
          {isNewest && (
            <Button
              size="xs"
              variant="ghost"
              leadingIcon={<GitCompareArrows />}
              onClick={() => {
                // Shows what is still to be run since the baseline. VersionContent offers that
                // base for the newest version only, so this button is limited to it too.
                setBase('baseline')
                setView('upgrade')
              }}
            >
              {t('database.history.pending')}
            </Button>
          )}
        </header>
        <VersionContent
          key={selected.id}
          {...{ saved, dialect, revisions, selected, view, base }}
          onBase={setBase}
        />
        <footer>
          <p>{t('database.quick.execution')}</p>
          {!isNewest && (
            <Button size="xs" variant="ghost" leadingIcon={<Undo2 />} disabled={isBusy} onClick={restore}>
              {t('database.history.restore')}
            </Button>
          )}
          <Button
            size="xs"
            variant="ghost"
            leadingIcon={<CircleCheck />}
            disabled={selected.id === saved.baselineRevisionId}
            onClick={() => useDataModelDesignsStore.getState().confirmBaseline(storeKey, selected.id)}
          >
            {t('database.quick.confirm')}
          </Button>
        </footer>
      </section>
    </div>
  )
}

export const nameOf = ({ number }: DesignRevision): string => `V${number}`

/**
 * Falls back to the stored time as it is when timeText gives no text for it.
 */
const timeOf = ({ createdAt }: DesignRevision): string => timeText(createdAt, 'dayAndTime') || createdAt
