/*
 * Shows a project as a graph of its modules above a list of its files, which a kind of file, a
 * module and a search text narrow down together. What is chosen lives in the `structure` field of
 * the review view store, outside the component, and the controls write it through `change`. The
 * graph and the numbers in the header and on the filters go by the whole project, so they stay as
 * they are while the list gets shorter.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { TextInput } from '../../ui-kit/text-input'
import { isFoundByImports } from '../model/import-graph'
import type { ImportGraph, ProjectSnapshot } from '../model/records'
import { openFile, useReviewView } from '../workbench/review-view'
import {
  fileSignals,
  isCore,
  type ProjectFileInfo,
  type StructureFilter,
  structureFilters,
} from './file-signals'
import { ModuleGraph } from './module-graph'
import { structureModuleOf } from './modules'
import './project-overview.css'

/**
 * Both the first page and the step by which it grows: of 72 matches 60 are shown, then the limit
 * is 120 and the button goes away.
 */
const pageSize = 60

/**
 * Pass the same objects as long as nothing has changed, since a new one in either place has the
 * signals of all files worked out again.
 */
interface ProjectOverviewProps {
  snapshot: ProjectSnapshot
  graph: ImportGraph
}

/** What a project is made of, and which of its files deserve a look. */
export function ProjectOverview({ snapshot, graph }: ProjectOverviewProps) {
  const { t } = useTranslation()
  const structure = useReviewView((state) => state.structure)
  const { filter, limit, module, query } = structure
  // Starts the list again from its first page, unless `next` brings a limit of its own; that is
  // why `next` is spread last. The spread of `structure` keeps the other choices. It holds the
  // values of this render, so changes that belong together go into one call.
  const change = (next: Partial<typeof structure>) =>
    useReviewView.setState({ structure: { ...structure, limit: pageSize, ...next } })

  const files = useMemo(() => fileSignals(snapshot, graph), [snapshot, graph])
  // Kept between renders, so that typing in the search field does not hand the graph a new array.
  const paths = useMemo(() => snapshot.files.map(({ path }) => path), [snapshot])
  const dependencies = files.reduce((sum, file) => sum + file.dependencies.length, 0)
  const filtered = files.filter(structureFilters[filter])
  // With no module selected every path passes. Otherwise the module has to be the same, not just a
  // beginning of the path: `src` shows `src/app.ts` but not `src/shop/cart.ts`, which belongs to
  // `src/shop`.
  const shown = filtered.filter(
    ({ path }) =>
      (!module || structureModuleOf(path) === module) && path.toLowerCase().includes(query.toLowerCase()),
  )
  return (
    <section className="kr-project-overview">
      <header>
        <h2>{t('qualityReview.projectStructure')}</h2>
        <small>
          {t('qualityReview.fileCount', { count: files.length })} ·{' '}
          {t('qualityReview.dependencyCount', { count: dependencies })}
        </small>
      </header>
      <details>
        <summary>{t('qualityReview.relationLimit')}</summary>
        {t('qualityReview.structureHint')}
      </details>
      <ModuleGraph
        paths={paths}
        graph={graph}
        selected={module}
        onSelect={(next) => change({ module: next })}
      />
      <div className="kr-structure-tools">
        <h3>{module ? <bdi>{module}</bdi> : t('qualityReview.files')}</h3>
        {module && (
          <Button size="xs" variant="ghost" onClick={() => change({ module: '' })}>
            {t('qualityReview.clearFilter')}
          </Button>
        )}
        <TextInput
          type="search"
          size="xs"
          aria-label={t('quality.searchFiles')}
          placeholder={t('quality.searchFiles')}
          value={query}
          onChange={({ target }) => change({ query: target.value })}
        />
      </div>
      <fieldset className="kr-structure-filters" aria-label={t('qualityReview.projectStructure')}>
        {(Object.keys(structureFilters) as StructureFilter[]).map((name) => (
          <Button
            key={name}
            size="xs"
            variant="ghost"
            aria-pressed={name === filter}
            onClick={() => change({ filter: name })}
          >
            {t(`qualityReview.${name}`)} <small>{files.filter(structureFilters[name]).length}</small>
          </Button>
        ))}
      </fieldset>
      {shown.length === 0 && <p role="status">{t('qualityReview.noMatches')}</p>}
      <ul className="kr-structure-files">
        {shown.slice(0, limit).map((file) => (
          <FileCard key={file.path} file={file} />
        ))}
      </ul>
      {shown.length > limit && (
        <Button size="xs" onClick={() => change({ limit: limit + pageSize })}>
          {t('qualityReview.showMore')}
        </Button>
      )}
    </section>
  )
}

/**
 * One file with its signals in sight and its relations folded away. If nothing is known to import
 * it, the summary says 0 only where `isFoundByImports` holds for the path, and a dash elsewhere.
 */
function FileCard({ file }: { file: ProjectFileInfo }) {
  const { t } = useTranslation()
  const { path, dependencies, dependents, duplicates, temporary } = file
  // Signals that do not apply are `false` here or, for some, another empty value, and are filtered
  // out before they are drawn.
  const signals = [
    isCore(file) && `${t('qualityReview.coreCandidate')} · ${dependents.length}`,
    temporary && t('qualityReview.temporaryCandidate'),
    duplicates.length > 0 && `${t('qualityReview.duplicateCandidate')} · ${duplicates.length}`,
  ]
  // The names are also the ends of the text keys, so a new one needs its text under
  // `qualityReview`. Duplicates get a section only if there are some, while the other two are
  // there even when empty.
  const relations = [
    ['dependencies', dependencies],
    ['dependents', dependents],
    ...(duplicates.length > 0 ? [['duplicateCandidate', duplicates] as const] : []),
  ] as const
  return (
    <li>
      <PathButton path={path} />
      {signals.filter(Boolean).map((signal) => (
        <small key={String(signal)}>{signal}</small>
      ))}
      <details>
        <summary>
          {t('qualityReview.dependencies')} {dependencies.length} · {t('qualityReview.dependents')}{' '}
          {dependents.length || (isFoundByImports(path) ? 0 : '—')}
        </summary>
        {relations.map(([name, paths]) => (
          <section key={name}>
            <h4>{t(`qualityReview.${name}`)}</h4>
            {paths.map((other) => (
              <PathButton key={other} path={other} />
            ))}
          </section>
        ))}
      </details>
    </li>
  )
}

/**
 * `bdi` keeps the direction of the text around it from reordering the parts of the path.
 */
const PathButton = ({ path }: { path: string }) => (
  <button type="button" title={path} onClick={() => openFile(path)}>
    <bdi>{path}</bdi>
  </button>
)
