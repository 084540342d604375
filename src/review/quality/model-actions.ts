/*
 * Runs the requests to a model, at most one at a time, and writes their results into the store.
 * Each action checks the state, then hands its work to `operate`, which owns the abort signal, the
 * error and the flags that show activity. The code for each kind of work is imported on first use.
 */
import { errorText } from '../../base/error-text'
import { i18n } from '../../locales/i18n'
import { scanned } from './project-actions'
import type { QualityAccess, QualityActions, QualityState } from './quality-state'

type ModelActions = Pick<QualityActions, 'review' | 'propose' | 'requestRemediation' | 'cancel'>

/** What a model is asked for: one thing at a time, and each loads its part when it is first wanted. */
export function modelActions({ get, set }: QualityAccess): ModelActions {
  // The request that is current, shared by all actions below; undefined when none is going on.
  let operation: AbortController | undefined

  /** A failure of what was given up is none. */
  async function operate(start: Partial<QualityState>, work: (signal: AbortSignal) => Promise<void>) {
    // A new request ends the one before it. This can happen because asking for a repair does not
    // set `running`, so a review may start meanwhile.
    operation?.abort()
    const own = new AbortController()
    operation = own
    set({ ...start, error: '' })
    try {
      await work(own.signal)
    } catch (error) {
      if (!own.signal.aborted) set({ error: errorText(error) })
    }
    // Only the current request may clear the flags. Without this check, a replaced one that ends
    // late would mark its successor as finished.
    if (operation !== own) return
    operation = undefined
    set({ activity: undefined, running: false, requestingRemediation: false })
  }

  return {
    async review(entryPath) {
      const { snapshot, changes, running } = get()
      if (running || !snapshot) return
      const start = { findings: [], reviews: {}, progress: 0, total: 0 }
      await operate({ running: true, activity: 'review', ...start }, async (signal) => {
        const { reviewProject } = await import('./review-project')
        // Whom a change reaches is known once all is read.
        const whole = snapshot.awaitsSymbols ? await scanned('quality.chooseFirst') : { snapshot }
        // Results arrive file by file. The updater form of `set` builds on the latest state, so no
        // review overwrites another.
        await reviewProject(whole.snapshot, changes, {
          entryPath,
          signal,
          onScope: (total) => set({ total }),
          onReview: (path, review) =>
            set(({ findings, reviews, progress }) => ({
              findings: [...findings, ...review.findings],
              reviews: { ...reviews, [path]: review },
              progress: progress + 1,
            })),
        })
      })
    },

    async propose() {
      const { snapshot, running } = get()
      if (running || !snapshot) return
      await operate({ running: true, activity: 'tests', drafts: [] }, async (signal) => {
        const { proposeTests } = await import('./propose-tests')
        const drafts = await proposeTests(snapshot, signal)
        // A cancel may come after the answer is there. Throwing here keeps the drafts out of the
        // state, and `operate` drops the error.
        signal.throwIfAborted()
        set({ drafts, error: drafts.length > 0 ? '' : i18n.t('quality.noDrafts') })
      })
    },

    async requestRemediation(evidenceId) {
      const { snapshot, evidence, remediations, requestingRemediation, running } = get()
      const item = evidence.find(({ id }) => id === evidenceId)
      // One repair for each piece of evidence: a second request for the same one does nothing.
      const isKnown = remediations.some((one) => one.evidenceId === evidenceId)
      if (!snapshot || !item || isKnown || requestingRemediation || running) return
      await operate({ requestingRemediation: true }, async (signal) => {
        const { requestRepair } = await import('./request-repair')
        const proposed = await requestRepair(item, snapshot.files, signal)
        signal.throwIfAborted()
        if (proposed) set({ remediations: [...get().remediations, proposed] })
        else set({ error: i18n.t('quality.noRemediation') })
      })
    },

    // Only signals the abort. The flags are cleared in `operate`, once the work has really ended.
    cancel: () => operation?.abort(),
  }
}
