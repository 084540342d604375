/*
 * Picks the files that a change concerns and passes them one by one to `reviewFile`, or takes
 * their earlier result from the cache. The import graph is built first, as it decides the scope
 * and also serves as context for the questions. `onScope` reports the count before the first file;
 * after that the findings go to the progress store and the review to `onReview`, cached or not. A
 * file that fails ends the run with its exception.
 */
import { createAiChatClient } from '../../ai/create-chat-client'
import { inSteps } from '../../base/steps'
import { auditProfile } from '../model/audit-profile'
import { dependentsClosure, importGraph } from '../model/import-graph'
import type { FileChange, ImportGraph, ProjectFile, ProjectSnapshot } from '../model/records'
import { keepFound } from '../progress/progress-store'
import { findingLanguage } from '../progress/review-language'
import { openReviewRecords } from '../progress/review-records'
import { withId } from '../run/review-batch'
import { type FileReview, reviewFile } from './review-file'

/** By project, language and content: the same text may be judged differently elsewhere. */
const fileReviewCache = new Map<string, FileReview>()

/** The changed files, and all that depends on them; the whole project where nothing has changed. */
function filesInScope(
  files: readonly ProjectFile[],
  changes: readonly FileChange[],
  graph: ImportGraph,
  entryPath: string | undefined,
): ProjectFile[] {
  const changed = changes.map(({ path }) => path)
  const paths = files.map(({ path }) => path)
  const scope = new Set(dependentsClosure(paths, changed, graph))
  if (entryPath) scope.add(entryPath)
  // Keeps the order of the snapshot, and drops a changed path that has no file in it.
  return files.filter(({ path }) => scope.has(path))
}

/** Lets a model judge one file after another. Files that it has seen cost nothing. */
export async function reviewProject(
  snapshot: ProjectSnapshot,
  changes: readonly FileChange[],
  {
    entryPath,
    signal,
    onScope,
    onReview,
  }: {
    entryPath?: string
    signal: AbortSignal
    onScope: (count: number) => void
    onReview: (path: string, review: FileReview) => void
  },
): Promise<void> {
  const { root, files, symbolMap } = snapshot
  const language = findingLanguage()
  const graph = await inSteps(importGraph(symbolMap))
  const surroundings = { graph, symbolMap, audit: auditProfile(files), language }
  await openReviewRecords(root)
  const scope = filesInScope(files, changes, graph, entryPath)
  onScope(scope.length)
  const client = createAiChatClient()
  for (const file of scope) {
    // Between files an abort ends the run quietly; inside `reviewFile` it can throw.
    if (signal.aborted) return
    // An edit changes the hash and so misses the cache. The JSON array keeps the parts apart, so
    // two different sets can't run together into one key.
    const key = JSON.stringify([root, language, file.path, file.hash])
    const review = fileReviewCache.get(key) ?? (await reviewFile(client, file, surroundings, signal))
    fileReviewCache.set(key, review)
    // A whole file is judged as it stands now, hence the side `new`. Missing texts become empty
    // before the id is made.
    const found = review.findings.map(({ category = '', confidence = '', ...finding }) =>
      withId({ ...finding, category, confidence, side: 'new' }),
    )
    const findings = (await Promise.all(found)).map((finding) => ({ ...finding, revision: file.hash }))
    keepFound({ root, language }, file, findings)
    onReview(file.path, review)
  }
}
