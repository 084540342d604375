/*
 * Shows a change as a few figures, a carousel of its modules and a table of its files. The chosen
 * module is held in `ChangeOverview`: the carousel sets it, and the table filters by it and can
 * clear it. Numbers that are not known yet appear as "…", and those that can't be told as "—". A
 * click on a row of the table opens the changes of that file.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { numberText } from '../../locales/written'
import { groupBy } from '../../openapi/import/group-by'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { Check } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { FileName } from '../file-name'
import { isFoundByImports } from '../model/import-graph'
import type { FileChange, ReviewWorkspace } from '../model/records'
import { omissionOf } from '../model/review-context'
import { useReviewProgressStore } from '../progress/progress-store'
import { isAllRead, useReadMarks } from '../progress/read-marks'
import { openChanges } from '../workbench/review-view'
import { useFindings } from '../workbench/use-findings'
import { useReviewState } from '../workbench/use-review-state'
import { ModuleCarousel } from './module-carousel'
import { changedLines, changeModuleOf } from './modules'
import './change-overview.css'

const pageSize = 40

interface ChangeOverviewProps {
  workspace: ReviewWorkspace
  /** Who needs the changed files is not known yet. */
  awaitsSymbols: boolean | undefined
}

/** Its lines are still to come. */
const isBeingRead = (workspace: ReviewWorkspace, path: string) =>
  omissionOf(workspace, path)?.reason === 'reading'

/** Where to begin: what a change is made of, the largest first. */
export function ChangeOverview({ workspace, awaitsSymbols }: ChangeOverviewProps) {
  const { t } = useTranslation()
  const { changes, graph } = workspace
  const { findings } = useFindings()
  // `isDone` lets a count of zero findings be shown; before that, the count appears only once
  // something has been found.
  const { label, isDone } = useReviewState(workspace)
  // The empty string stands for no module, here as in the carousel and the table.
  const [module, setModule] = useState('')
  // One file still being read holds back the totals of lines and chunks and the lines of each
  // module, as a sum over part of the files would pass for the final one.
  const isCounted = changes.every(({ path }) => !isBeingRead(workspace, path))
  // Sorted by the number of files, which is known from the start, while the lines may still be
  // undefined. So the cards don't change places once the lines are counted.
  const modules = useMemo(
    () =>
      [...groupBy(changes, ({ path }) => changeModuleOf(path))]
        .map(([name, files]) => ({
          name,
          files: files.length,
          lines: isCounted ? changedLines(files).all : undefined,
        }))
        .sort((a, b) => b.files - a.files),
    [changes, isCounted],
  )
  const lines = useMemo(() => changedLines(changes).all, [changes])
  // The set counts a file once, however many changed files it needs: if two changed files are both
  // used by the same third one, the figure is 1. Without any dependents, 0 is said only if imports
  // can reveal the users of every changed file; a single other file turns it into "—".
  const dependents = useMemo(() => {
    const { size } = new Set(changes.flatMap(({ path }) => graph.dependents[path] ?? []))
    return size || (changes.every(({ path }) => isFoundByImports(path)) ? 0 : '—')
  }, [changes, graph])
  // Has to stay below the hooks, since React needs the same hooks in the same order on each
  // render, with or without changes.
  if (changes.length === 0) return <EmptyState title={t('quality.changedEmpty')} />

  // An undefined figure is drawn as "…". Numbers are formatted for the language, and the "—" of
  // the dependents passes through as it is.
  const figures = [
    [isCounted ? lines : undefined, 'changedLines'],
    [isCounted ? changes.reduce((sum, { hunks }) => sum + hunks.length, 0) : undefined, 'chunks'],
    [awaitsSymbols ? undefined : dependents, 'dependents'],
  ] as const
  return (
    <section className="kr-change-overview" aria-label={t('qualityReview.overview')}>
      <header>
        <div>
          <h2 dir="auto">
            {t('qualityReview.overviewTitle', {
              files: t('qualityReview.fileCount', { count: changes.length }),
              modules: t('qualityReview.moduleCount', { count: modules.length }),
            })}
          </h2>
          <p>{t('qualityReview.overviewHint')}</p>
          <p role="status">
            {label}
            {(isDone || findings.length > 0) &&
              ` · ${t('qualityReview.findingCount', { count: findings.length })}`}
          </p>
        </div>
        <dl>
          {figures.map(([figure, text]) => (
            <div key={text}>
              <dt>{t(`qualityReview.${text}`)}</dt>
              <dd>{typeof figure === 'number' ? numberText(figure) : (figure ?? '…')}</dd>
            </div>
          ))}
        </dl>
      </header>
      <ModuleCarousel modules={modules} lines={lines} selected={module} onSelect={setModule} />
      <ChangedFiles key={module} {...{ workspace, awaitsSymbols, module }} onClear={() => setModule('')} />
    </section>
  )
}

/** "0" reads as "safe to change", so it is said only of files whose users can be found. */
const usersOf = ({ dependents }: ReviewWorkspace['graph'], path: string): number | '—' =>
  dependents[path]?.length || (isFoundByImports(path) && dependents[path] ? 0 : '—')

interface ChangedFilesProps extends ChangeOverviewProps {
  /** Empty for all. */
  module: string
  onClear: () => void
}

function ChangedFiles({ workspace, awaitsSymbols, module, onClear }: ChangedFilesProps) {
  const { t } = useTranslation()
  const { changes, graph } = workspace
  // The parent uses the module as the key of this component, so choosing another one mounts it
  // anew, with an empty search and the first page of rows.
  const [query, setQuery] = useState('')
  const [limit, setLimit] = useState(pageSize)
  // Counts and sorts only when the changes do, so that typing in the search field has nothing to
  // do but filter. The filter keeps this order, with the most changed lines first.
  const bySize = useMemo(
    () =>
      changes
        .map((change) => ({ change, lines: changedLines([change]) }))
        .sort((a, b) => b.lines.all - a.lines.all),
    [changes],
  )
  // Both conditions have to hold. The module must match exactly, while the search finds any part
  // of the path, in upper or lower case.
  const rows = bySize.filter(
    ({ change: { path } }) =>
      (!module || changeModuleOf(path) === module) && path.toLowerCase().includes(query.toLowerCase()),
  )
  // Falls to zero or below once all rows are shown, which hides the button. With 95 rows, 55
  // remain at first, 15 after one press and -25 after the second.
  const remaining = rows.length - limit
  return (
    <section className="kr-changed-files">
      <header>
        <h3>{module ? <bdi>{module}</bdi> : t('qualityReview.allChanges')}</h3>
        {module && (
          <Button size="xs" variant="ghost" onClick={onClear}>
            {t('qualityReview.clearFilter')}
          </Button>
        )}
        <TextInput
          type="search"
          size="xs"
          aria-label={t('qualityReview.searchFiles')}
          placeholder={t('qualityReview.searchFiles')}
          value={query}
          onChange={({ target }) => {
            setQuery(target.value)
            // Without this, a limit raised for an earlier search would go on applying to the new
            // one.
            setLimit(pageSize)
          }}
        />
      </header>
      {rows.length === 0 ? (
        <p role="status">{t('qualityReview.noMatches')}</p>
      ) : (
        <table>
          <thead>
            <tr>
              <th>{t('qualityReview.files')}</th>
              <th>{t('qualityReview.changedLines')}</th>
              <th title={t('qualityReview.relationLimit')}>{t('qualityReview.impact')}</th>
              <th>{t('qualityReview.findings')}</th>
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, limit).map(({ change, lines }) => (
              <ChangedFile
                key={change.path}
                change={change}
                lines={isBeingRead(workspace, change.path) ? undefined : lines}
                references={awaitsSymbols ? '…' : usersOf(graph, change.path)}
              />
            ))}
          </tbody>
        </table>
      )}
      {remaining > 0 && (
        <Button size="xs" onClick={() => setLimit(limit + pageSize)}>
          {t('qualityReview.moreFiles', { remaining })}
        </Button>
      )}
      <small>{t('qualityReview.relationLimit')}</small>
    </section>
  )
}

interface ChangedFileProps {
  change: FileChange
  /** Undefined while they are counted. */
  lines: ReturnType<typeof changedLines> | undefined
  /**
   * A number where it is known, "…" while the symbols are awaited, and "—" where users can't be
   * found by imports or the graph has no entry for the file.
   */
  references: number | '…' | '—'
}

function ChangedFile({ change, lines, references }: ChangedFileProps) {
  const { t } = useTranslation()
  const { path } = change
  const review = useReviewProgressStore(({ files }) => files[path])
  const isRead = useReadMarks(({ marks }) => isAllRead(marks, change))
  // Stays 0 for a file without a review too, so the cell below shows a zero only when the review
  // is done, and "—" otherwise.
  const found = review?.findings.length ?? 0
  // The button has no handler of its own: its click, also one made by keyboard, bubbles up to the
  // row. A second handler on the button would open the changes twice.
  return (
    <tr data-read={isRead || undefined} onClick={() => openChanges(path)}>
      <td>
        <button type="button" title={path}>
          <FileName path={path} />
          {isRead && <Check aria-label={t('qualityReview.read')} />}
        </button>
      </td>
      <td dir="ltr">
        {lines ? (
          <>
            <ins>+{lines.current}</ins> <del>−{lines.old}</del>
          </>
        ) : (
          '…'
        )}
      </td>
      <td>{references}</td>
      <td data-found={found > 0 || undefined}>{found > 0 || review?.status === 'done' ? found : '—'}</td>
    </tr>
  )
}
