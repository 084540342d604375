/*
 * Opens, rescans and writes to the local project through the desktop bridge, and turns each answer
 * into store state. `marked` wraps the actions that take time: it sets a flag, catches any failure
 * into `error` and clears the flag again. A missing bridge is reported as such a failure. Writing
 * tests ends with a refresh, so the new files show up in the snapshot.
 */
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { Scan } from '../../bridge/services/quality'
import { i18n } from '../../locales/i18n'
import { changeSetOf } from '../model/change-set'
import { noteRecentProject, reviewScopeOf } from '../recent-projects'
import { type QualityAccess, type QualityActions, type QualityState, unread } from './quality-state'

/** The project as it is now. */
export async function scanned(problem: string): Promise<Scan> {
  // Without the bridge the optional call gives undefined, which is told apart from an answer that
  // reports a failure.
  const answer = await window.qualityApi?.scan()
  if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
  return granted(answer, i18n.t(problem))
}

/** Without changes of its own, a project shows those of its last commit. */
function stateOf({ snapshot, changes, revisions }: Scan): Partial<QualityState> {
  // The last revision is the selected one. With changes of its own the project shows those; with
  // none, the changes of that revision; with neither, an empty list.
  const last = revisions.at(-1)
  return {
    ...unread,
    ...changeSetOf(snapshot.root, changes),
    snapshot,
    revisions,
    selectedRevisionId: last?.id ?? '',
    changes: changes.length > 0 ? changes : (last?.changes ?? []),
  }
}

type ProjectActions = Pick<QualityActions, 'choose' | 'refresh' | 'selectRevision' | 'writeTests'>

export function projectActions({ get, set }: QualityAccess): ProjectActions {
  /** Marks the work as going on; a failure ends in `error`. */
  async function marked(mark: 'scanning' | 'writingTests', work: () => Promise<void>): Promise<void> {
    set({ [mark]: true, error: '' })
    try {
      await work()
    } catch (error) {
      set({ error: errorText(error) })
    } finally {
      set({ [mark]: false })
    }
  }

  return {
    async choose(path) {
      // Refused during a scan or a model request, as their results would land in the state of
      // another project.
      if (get().running || get().scanning) return false
      // `marked` swallows failures, so this is what tells the caller whether a project was opened.
      // It stays false after an error and after a dialog that was called off.
      let isChosen = false
      await marked('scanning', async () => {
        const answer = await window.qualityApi?.choose(path, path ? reviewScopeOf(path) : undefined)
        if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
        const { snapshot, changes = [], revisions = [] } = granted(answer)
        if (!snapshot) return
        noteRecentProject(snapshot.root)
        // The drafts were written for the project that was open before, so they go.
        set({ ...stateOf({ snapshot, changes, revisions }), drafts: [] })
        isChosen = true
      })
      return isChosen
    },

    async refresh() {
      if (get().running) return
      await marked('scanning', async () => {
        // The scan is awaited before anything is set: if it fails, the old snapshot stays on view
        // beside the error.
        set({ ...stateOf(await scanned('quality.chooseFirst')), progress: 0, total: 0 })
      })
    },

    selectRevision(id) {
      // An unknown id changes nothing.
      const revision = get().revisions.find((one) => one.id === id)
      if (revision) set({ selectedRevisionId: id, changes: revision.changes })
    },

    async writeTests() {
      const { running, writingTests, drafts } = get()
      if (running || writingTests) return
      await marked('writingTests', async () => {
        const answer = await window.qualityApi?.writeTests(drafts)
        if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
        const { canceled, installNeeded = false } = granted(answer)
        if (canceled) return
        set({ drafts: [], installNeeded })
        // The drafts are already cleared here. A failing refresh puts its own error into the state
        // and does not bring them back.
        await get().refresh()
      })
    },
  }
}
