/*
 * Shows the selected version in one of four views. For all but the diagram, comparedPlan turns the
 * chosen base into an older plan, which may be undefined. ChangeList lists the differences from
 * that plan, while SqlView writes either the steps from it or the whole database. The base is held
 * by the caller and changes through onBase.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { EmptyState } from '../../ui-kit/empty-state'
import { ArrowRight } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { type DatabaseDesign, designToEntities } from '../core/design/database-design'
import { designChanges } from '../core/design/design-changes'
import { designUpgradeSql } from '../core/design/design-upgrade'
import type { DialectId } from '../core/sql/dialects'
import { DesignErDiagram } from '../diagram/design-er-diagram'
import { modelSql, saidInSql } from '../model-sql'
import { SqlButtons } from '../sql-buttons'
import type { DesignRecord, DesignRevision } from './design-history'

export type VersionView = 'er' | 'changes' | 'create' | 'upgrade'

interface VersionContentProps {
  saved: DesignRecord
  dialect: DialectId
  revisions: readonly DesignRevision[]
  selected: DesignRevision
  view: VersionView
  /** What it is compared with: "previous", "baseline" or the id of an older version. */
  base: string
  onBase: (base: string) => void
}

/** One version as its diagram, its differences from another one, or SQL. */
export function VersionContent(props: VersionContentProps) {
  const { saved, dialect, revisions, selected, view, base, onBase } = props
  const { t } = useTranslation()
  // Relies on revisions in rising order, so that the last of these is the direct predecessor. With
  // V3 selected out of V1 to V4 they are V1 and V2.
  const older = revisions.filter(({ number }) => number < selected.number)
  const compared = comparedPlan(saved, older, base)
  const { plan } = selected
  if (view === 'er') return <DesignErDiagram plan={plan} dialect={dialect} />

  // The direct predecessor is offered as "previous" and so left out of the numbered options: for
  // V3 these hold only V1. The baseline is offered for the newest version alone.
  const comparison = (
    <label className="kr-design-comparison">
      {t('database.history.from')}
      <NativeSelect size="xs" value={base} onChange={(event) => onBase(event.target.value)}>
        <option value="previous">
          {older.length > 0
            ? t('database.history.previous', { version: older.at(-1)!.number })
            : t('database.history.emptyBase')}
        </option>
        {selected === revisions.at(-1) && (
          <option value="baseline">
            {t(`database.history.${saved.baselineConfirmed ? 'executedBase' : 'initialBase'}`)}
          </option>
        )}
        {older.slice(0, -1).map(({ id, number }) => (
          <option key={id} value={id}>{`V${number}`}</option>
        ))}
      </NativeSelect>
      <span>
        <ArrowRight size={12} className="kr-directional" aria-hidden="true" /> V{selected.number}
      </span>
    </label>
  )
  if (view === 'changes') {
    return (
      <>
        {comparison}
        <ChangeList old={compared} next={plan} />
      </>
    )
  }
  const confirmed = saved.baselineConfirmed ? 'baselineConfirmed' : 'baselineGenerated'
  // The whole database depends on no base, so that view is tested first. The baseline has two
  // hints, depending on whether it was confirmed.
  const hint =
    view === 'create' ? 'history.snapshot' : base === 'baseline' ? `quick.${confirmed}` : 'history.relative'
  // The old plan is passed on only for an upgrade. The other SQL view gets undefined even while a
  // base is chosen, and so creates everything.
  return (
    <>
      {view === 'upgrade' && comparison}
      <SqlView
        {...{ view, dialect, plan }}
        old={view === 'upgrade' ? compared : undefined}
        hint={t(`database.${hint}`)}
        name={`v${selected.number}_${view}_${dialect}`}
      />
    </>
  )
}

function comparedPlan({ baseline }: DesignRecord, older: readonly DesignRevision[], base: string) {
  if (base === 'baseline') return baseline
  // Undefined for the first version, which has no predecessor, and for an id that isn't among the
  // older versions. The views then treat the plan as wholly new.
  return (base === 'previous' ? older.at(-1) : older.find(({ id }) => id === base))?.plan
}

function ChangeList({ old, next }: { old: DatabaseDesign | undefined; next: DatabaseDesign }) {
  const { t } = useTranslation()
  // Kind and target together are the React key of an entry below, so a pair may occur only once in
  // the list.
  const changes = useMemo(() => designChanges(old, next), [old, next])
  if (changes.length === 0) return <EmptyState title={t('database.quick.noChanges')} />
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys scroll it
    <ul className="kr-design-changes" tabIndex={0}>
      {changes.map(({ kind, target, before, after }) => (
        <li key={`${kind} ${target}`} data-kind={kind}>
          <small>{t(`database.history.${kind}`)}</small>
          <strong>{target}</strong>
          {before && <del>{before}</del>}
          {after && <span>{after}</span>}
        </li>
      ))}
    </ul>
  )
}

interface SqlViewProps {
  dialect: DialectId
  plan: DatabaseDesign
  /** Without one the whole database is created. */
  old: DatabaseDesign | undefined
  /**
   * Serves both as the paragraph above the SQL and as the label of the editor.
   */
  hint: string
  /** Of the file. */
  name: string
}

function SqlView({ dialect, plan, old, hint, name }: SqlViewProps) {
  const { t } = useTranslation()
  // An upgrade between equal plans can come out empty, and the empty state then replaces the
  // editor. The SQL is worked out again only for another dialect or plan.
  const sql = useMemo(
    () => (old ? saidInSql(designUpgradeSql(dialect, old, plan)) : modelSql(dialect, designToEntities(plan))),
    [dialect, old, plan],
  )
  return (
    <>
      <div className="kr-design-sql">
        <p>{hint}</p>
        <SqlButtons sql={sql.trimEnd()} name={name} downloadLabel={t('database.quick.download')} />
      </div>
      {sql ? (
        <LazyCodeEditor language="sql" value={sql} readOnly ariaLabel={hint} />
      ) : (
        <EmptyState title={t('database.quick.noChanges')} />
      )}
    </>
  )
}
