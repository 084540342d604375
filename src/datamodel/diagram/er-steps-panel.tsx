/*
 * Renders a reconciliation as a scrolling column: counts and buttons, the selected table, the
 * migration steps, open questions and safeguards. It keeps no selection of its own; a press on a
 * step reports a table key, and the caller passes the selected key back in. The one thing held in
 * state is the scrolling element, which the long lists need to tell which of their rows are in
 * view.
 */
import { type Ref, useImperativeHandle, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Download, Eye, PenLine, Plus, RefreshCw } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { VirtualList, type VirtualListProps } from '../../ui-kit/virtual-list'
import { tableKey } from '../core/entities/naming'
import type { MigrationStep, Reconciliation } from '../core/reconciliation/reconciliation'
import { TitledSection } from '../titled-section'
import { SelectedTable } from './selected-table'
import { SqlBlock } from './sql-block'
import { migrationStepText, openQuestionText, safeguardText } from './step-texts'
import './er-steps-panel.css'

export interface ErStepsPanelProps {
  /** The part that scrolls. */
  ref?: Ref<HTMLDivElement>
  /**
   * Summary, steps and selected table are all read from this one object, so they agree with each
   * other.
   */
  reconciliation: Reconciliation
  /** The reconciliation was made against a live catalogue. */
  liveMode?: boolean
  /** A database is connected. */
  connected?: boolean
  /** Its catalogue is being read. */
  comparing?: boolean
  /**
   * A key as tableKey makes it, not the name as written. One that fits no table shows no details.
   */
  selectedTableKey?: string
  /**
   * Called with a key too, though the step shows the plain name.
   */
  onSelectTable: (tableKey: string) => void
  onOpenEntity: (entityId: string) => void
  /**
   * Reachable only while connected, since a hint takes the place of its button otherwise.
   */
  onCompare?: () => void
  /**
   * The caller decides which SQL this is. The button is disabled while the model has no tables,
   * even if the database has some.
   */
  onDownloadSql: () => void
}

/** The way from the database to the model, step by step. */
export function ErStepsPanel({
  ref,
  reconciliation,
  liveMode = false,
  connected = false,
  comparing = false,
  selectedTableKey,
  onSelectTable,
  onOpenEntity,
  onCompare,
  onDownloadSql,
}: ErStepsPanelProps) {
  const { t } = useTranslation()
  const { summary, tables, orphanTables, migrationPlan, openQuestions, safeguards } = reconciliation
  // Tells the steps whose target is a single table from those whose target is a list. Targets are
  // compared as written, so these are names and not keys.
  const names = useMemo(
    () => new Set([...tables, ...orphanTables].map(({ table }) => table)),
    [tables, orphanTables],
  )
  const isSelected = ({ table }: { table: string }) => tableKey(table) === selectedTableKey
  // A modelled table wins over an orphan with the same key. Without a selected key nothing is
  // found and the section is left out.
  const selected = tables.find(isSelected) ?? orphanTables.find(isSelected)
  // State rather than a ref, because the lists must be rendered again once the element exists. On
  // the first rendering it is still null, and they receive it as such.
  const [region, setRegion] = useState<HTMLDivElement | null>(null)
  // The element's own ref is taken by the setter, so the caller's ref is filled here with the same
  // element. The dependency passes it on when it changes; before the element is there, the caller
  // sees null despite the assertion.
  useImperativeHandle(ref, () => region!, [region])
  return (
    <div ref={setRegion} className="kr-er-steps">
      <TitledSection title={t('database.er.overviewTitle')}>
        <dl className="kr-er-summary">
          {(
            [
              ['missing', summary.missing, t('database.er.statusNew')],
              ['drift', summary.drift, t('database.er.statusDrift')],
              ['matched', summary.matched, t('database.er.statusMatched')],
              ['extra', summary.extra, t('database.er.statusExtra')],
            ] as const
          ).map(([status, count, label]) => (
            <div key={status} data-status={status}>
              <dt>{label}</dt>
              <dd>{count}</dd>
            </div>
          ))}
        </dl>
        <p>
          {t('database.er.relationships', { count: summary.relationships })}
          {' · '}
          {liveMode
            ? t('database.er.enforced', { count: summary.enforcedRelationships })
            : t('database.er.modelOnly', { count: summary.relationships })}
        </p>
        <Button
          variant="primary"
          leadingIcon={<Download />}
          disabled={summary.modeledTables === 0}
          onClick={onDownloadSql}
        >
          {t('database.er.downloadSql')}
        </Button>
        {connected ? (
          <Button leadingIcon={<RefreshCw />} loading={comparing} onClick={onCompare}>
            {comparing
              ? t('database.er.comparing')
              : liveMode
                ? t('database.er.refreshLive')
                : t('database.er.compareLive')}
          </Button>
        ) : (
          <Notice>{t('database.er.connectHint')}</Notice>
        )}
      </TitledSection>
      {selected && <SelectedTable table={selected} onOpenEntity={onOpenEntity} />}
      <TitledSection title={t('database.er.migrationTitle')}>
        {migrationPlan.length === 0 ? (
          <Notice variant="success">{t('database.er.noChanges')}</Notice>
        ) : (
          <LongList
            items={migrationPlan}
            keyOf={({ order }) => `${order}`}
            rowHeight={84}
            label={t('database.er.migrationTitle')}
            region={region}
          >
            {(step) => (
              <Step
                step={step}
                text={migrationStepText(step, reconciliation)}
                isTable={names.has(step.target)}
                onSelectTable={onSelectTable}
              />
            )}
          </LongList>
        )}
      </TitledSection>
      {openQuestions.length > 0 && (
        <TitledSection title={t('database.er.openQuestionsTitle')}>
          <LongList
            items={openQuestions}
            keyOf={(_, index) => `${index}`}
            rowHeight={90}
            label={t('database.er.openQuestionsTitle')}
            region={region}
          >
            {(question) => <Notice variant={question.severity}>{openQuestionText(question)}</Notice>}
          </LongList>
        </TitledSection>
      )}
      <TitledSection title={t('database.er.safeguardsTitle')}>
        <ul className="kr-er-safeguards">
          {safeguards.map((sentence) => (
            <li key={sentence}>{safeguardText(sentence)}</li>
          ))}
        </ul>
      </TitledSection>
    </div>
  )
}

/** So many rows stand in the page, where the browser's own search finds them; more only while they are in view. */
const mostWholeRows = 50

/**
 * Takes the props of the virtual list, so callers need not know which of the two they get. Row
 * height and region matter only to the virtual one; the plain list lets each row take the height
 * it needs.
 */
function LongList<Item>(props: VirtualListProps<Item>) {
  const { items, keyOf, children, label } = props
  // 50 items still make a plain list, 51 a virtual one.
  if (items.length > mostWholeRows) return <VirtualList {...props} />
  return (
    <ul aria-label={label}>
      {items.map((item, index) => (
        <li key={keyOf(item, index)}>{children(item)}</li>
      ))}
    </ul>
  )
}

/**
 * Typed by the kinds of step, so a new kind does not compile until it has an icon.
 */
const stepIcons: Record<MigrationStep['kind'], typeof Plus> = {
  create_table: Plus,
  alter_table: PenLine,
  review_orphan_table: Eye,
}

/**
 * One row of the plan. A target that is a single table becomes a button that selects it; a list of
 * tables stays plain text, as there is no single key to report.
 */
function Step({
  step,
  text,
  isTable,
  onSelectTable,
}: {
  step: MigrationStep
  /**
   * Worded by the caller, because the sentence depends on the whole reconciliation and not just on
   * this step.
   */
  text: string
  /** Else its target is a list of tables. */
  isTable: boolean
  onSelectTable: (tableKey: string) => void
}) {
  const { t } = useTranslation()
  // The capital matters: JSX would take a lowercase name for an HTML element.
  const Icon = stepIcons[step.kind]
  // A step may name the same earlier step more than once; 1, 1, 2 is shown as 1, 2. The order of
  // first mention is kept, and with no entries the line is left out.
  const blockedBy = [...new Set(step.blockedBy)]
  return (
    <div className="kr-er-step">
      <header>
        <span>{step.order}</span>
        <Icon aria-hidden="true" />
        {isTable ? (
          <button type="button" onClick={() => onSelectTable(tableKey(step.target))}>
            {step.target}
          </button>
        ) : (
          <strong>{step.target}</strong>
        )}
        {step.requiresReview && <b>{t('database.er.reviewBadge')}</b>}
      </header>
      <p>{text}</p>
      {blockedBy.length > 0 && <p>{t('database.er.blockedBy', { orders: blockedBy.join(', ') })}</p>}
      <SqlBlock statements={step.sql} />
    </div>
  )
}
