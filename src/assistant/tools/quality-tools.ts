/*
 * Lets the assistant run the code review of a local project through the same store that the review
 * itself uses. Tools that start an action wait for it and then read the store again, since results
 * and errors are left there and not returned. What an action needs is tested once before the user
 * is asked and once more when it runs, as the store may have changed in between. Long lists are
 * cut, and the answer says how much was left out. The usual order is to choose a project, review
 * it or draft tests, and then write the drafts.
 */
import type { JsonObject } from '../../base/record'
import type { FileChange } from '../../review/model/records'
import { useQualityStore } from '../../review/quality-store'
import {
  type AssistantTool,
  attempt,
  emptyToolParameters,
  parametersOf,
  toolText,
  trimmedArgument,
} from './assistant-tool'

/**
 * With 42 findings, quality.results returns the first 30 and reports 42 in total and 12 omitted.
 */
const mostFindings = 30
const mostChanges = 100

/**
 * Call this anew after each await: a state object taken earlier still holds the values from before
 * the action.
 */
const project = () => useQualityStore.getState()

/** What an action of the review has led to: it ends without an exception, and keeps what went wrong. */
async function afterwards(action: Promise<unknown>) {
  // The action's own result is ignored; only the store tells how it went.
  await action
  const { error } = project()
  if (error) throw new Error(error)
  return project()
}

/**
 * Stands both as a check and at the start of run, because the project can be gone by the time the
 * user has agreed.
 */
const needsProject = () => {
  if (!project().snapshot) throw new Error('Choose a local project first.')
}

const needsDrafts = () => {
  if (project().drafts.length === 0) throw new Error('There are no test drafts yet.')
}

/**
 * An empty text, as for a side of a change that has no content, counts 0 lines and not the 1 that
 * split would give. A line break at the end opens one more line: "a\nb\n" counts 3.
 */
const linesOf = (text: string): number => (text ? text.split('\n').length : 0)

/** Without the source: it would cost more than it tells. */
const changesOf = (changes: readonly FileChange[]) => ({
  total: changes.length,
  files: changes.slice(0, mostChanges).map(({ path, status, before, after }) => ({
    path,
    status,
    beforeLines: linesOf(before),
    afterLines: linesOf(after),
  })),
  omitted: Math.max(0, changes.length - mostChanges),
  sourceIncluded: false,
})

/**
 * Undefined when no entry is given; the review is then described, and started, without one.
 */
const entryOf = ({ entry }: JsonObject) => trimmedArgument(entry)

/** What is asked about the chosen project, which may be another one by then. */
const aboutProject = (title: string, detail: string, ...more: string[]) => ({
  title: toolText(title),
  detail: [detail, project().snapshot?.root, ...more].filter(Boolean).join('\n'),
})

/** The review of a local project's code. */
export const qualityTools: AssistantTool[] = [
  {
    id: 'quality.choose_project',
    risk: 'write',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      "Lets the user choose a local project in the system's own folder dialog. Needed before a code review.",
    // Does not go through aboutProject, which would add the root of the project chosen before and
    // not of the one to come.
    describe: () => ({ title: toolText('quality.choose'), detail: toolText('quality.chooseDetail') }),
    run: () =>
      attempt(toolText('quality.choose'), async () => {
        await project().choose()
        // Read only after the dialog is done. The snapshot decides whether there is a project; the
        // store's error merely words the failure when there is none.
        const { snapshot, error } = project()
        if (!snapshot) throw new Error(error || 'No project was chosen.')
        const { root, files, skipped } = snapshot
        // Picks the fields by name, so that nothing else a file entry may hold reaches the model.
        return { root, files: files.map(({ path, test, lines }) => ({ path, test, lines })), skipped }
      }),
  },
  {
    id: 'quality.review',
    risk: 'write',
    argsHint: '{ entry?: "src/main.ts" }',
    parameters: parametersOf({
      entry: { type: 'string', description: 'The path of a file that the review is to include.' },
    }),
    description:
      'Has the AI model review the chosen project for robustness, performance, security and the quality of its tests. Uses up allowance and changes no source file. The findings appear in Code Review.',
    check: needsProject,
    describe(args) {
      const entry = entryOf(args)
      const detail = entry
        ? toolText('quality.reviewEntryDetail', { entry })
        : toolText('quality.reviewDetail')
      return aboutProject('quality.review', detail)
    },
    run: (args) =>
      attempt(toolText('quality.review'), async () => {
        needsProject()
        const { findings, progress, total } = await afterwards(project().review(entryOf(args)))
        // A review that covered 12 of 15 files returns its findings with complete set to false, so
        // the model can tell a partial result from a full one.
        return { findings, filesReviewed: progress, totalFiles: total, complete: progress === total }
      }),
  },
  {
    id: 'quality.results',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Reads the findings of the code review that there are: priority P0 to P3, exact path and line, evidence and what to do. Starts no review.',
    run: () =>
      attempt(toolText('quality.results'), () => {
        // Takes whatever the store holds at this moment, even in the middle of a review; running
        // and filesReviewed let the model see that the findings may still grow.
        const { findings, progress, total, running, snapshot } = project()
        return {
          findings: findings.slice(0, mostFindings),
          totalFindings: findings.length,
          omittedFindings: Math.max(0, findings.length - mostFindings),
          filesReviewed: progress,
          total,
          running,
          skipped: snapshot?.skipped,
        }
      }),
  },
  {
    id: 'quality.changes',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Lists the latest changes of the chosen project: paths, status and counts of lines. The source is left out, so never infer exact edits from it.',
    run: () => attempt(toolText('quality.changes'), () => changesOf(project().changes)),
  },
  {
    id: 'quality.refresh',
    risk: 'write',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Reads the chosen project again and finds out what has changed since. Changes none of its files.',
    describe: () => aboutProject('quality.refresh', toolText('quality.refreshDetail')),
    // The changes come from the state that afterwards returns, so they are those found by this
    // refresh.
    run: () =>
      attempt(toolText('quality.refresh'), async () =>
        changesOf((await afterwards(project().refresh())).changes),
      ),
  },
  {
    id: 'quality.propose_tests',
    risk: 'write',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Has the AI model draft new test files with the framework and fixtures of the chosen project. Uses up allowance. The drafts are only shown; no file is written.',
    check: needsProject,
    describe: () => aboutProject('quality.proposeTests', toolText('quality.proposeTestsDetail')),
    run: () =>
      attempt(toolText('quality.proposeTests'), async () => {
        needsProject()
        // Returns the drafts whole, while the store keeps them for quality.create_tests, which
        // takes them from there and not from the model's arguments.
        const { drafts } = await afterwards(project().propose())
        return { drafts }
      }),
  },
  {
    id: 'quality.create_tests',
    risk: 'write',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      "Writes the drafted test files into the chosen project. The system's own dialog lists them first; no existing file is overwritten, and no test runs.",
    check: needsDrafts,
    // Nobody agrees to what he has not read.
    describe: () =>
      aboutProject(
        'quality.createTests',
        toolText('quality.createTestsDetail'),
        ...project().drafts.map(({ path, content }) => `\n${path}\n\n${content}`),
      ),
    run: () =>
      attempt(toolText('quality.createTests'), async () => {
        // Without this, an empty list of drafts would pass the test below and be reported as
        // written.
        needsDrafts()
        const { drafts } = await afterwards(project().writeTests())
        // Drafts that are still there mean that the user declined in the dialog: an error of the
        // store would already have been thrown by afterwards.
        if (drafts.length > 0) throw new Error('The user has not agreed. No file was written.')
        return { written: true }
      }),
  },
]
