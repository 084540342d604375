import { errorText } from '../base/error-text'
import { flushEdits } from '../base/held-edits'
import { forgetPieces } from '../base/joined-text'
import { granted } from '../bridge/answers'
import { historyOf } from '../editor/document-history'
import { i18n } from '../locales/i18n'
import * as rules from './document-rules'
import type { DocumentState, DocumentStore } from './document-state'
import { bodyMissing } from './reconcile-with-host'
import type { DiskChange, WorkspaceDocument } from './workspace-document'
import { workspaceHost } from './workspace-host'
import { writeDocument } from './write-document'

type Actions = Pick<DocumentStore, 'update' | 'save' | 'diskChanged' | 'resolve'>

/** The texts of documents, between the user who edits them and the disk. */
export function documentTexts(
  state: DocumentState,
): Actions & { follow: (before: WorkspaceDocument[]) => void } {
  const { get, set, find, patch, say, otherConflicts, dropConflict } = state
  /** Where the edits of each edited document began, or what was saved of it since. */
  const baselines = new Map<string, rules.Baseline>()
  const saves = new Map<string, { value: string; task: Promise<boolean> }>()

  /** Tells the host which state of the file is known now, so that it reports only what comes later. */
  const advanceBaseline = async ({ id, hash }: DiskChange) => {
    try {
      // The host has the text: to send it back would hold up the page.
      const answer = await workspaceHost()?.updateBaseline?.({ id, hash })
      if (answer?.success === false) say(answer.error)
    } catch {
      // The host reports the change once more, and it is found to be known.
    }
  }

  /** The host learns of a restored draft at the latest when it is saved. */
  const register = async ({ id, recoveryPending }: WorkspaceDocument) => {
    const host = workspaceHost()
    if (!recoveryPending || !host) return
    granted(await host.createDocument({ id }))
    patch(id, { recoveryPending: undefined })
  }

  const write = async (document: WorkspaceDocument): Promise<boolean> => {
    const { id, value } = document
    if (get().conflicts.some((conflict) => conflict.id === id)) {
      say(i18n.t('workspace.reviewExternalChange'))
      return false
    }
    try {
      await register(document)
    } catch (error) {
      say(errorText(error), 'save_failed')
      return false
    }
    const outcome = await writeDocument(document, baselines.get(id))
    const current = find(id)
    switch (outcome.kind) {
      case 'saved': {
        const { file, warning } = outcome
        if (current) {
          baselines.set(id, { value, hash: file.hash })
          patch(id, rules.saved(current, document, file, Boolean(warning)))
        }
        say(warning ?? null)
        return true
      }
      case 'downloaded':
        patch(id, { dirty: current?.value !== value })
        return true
      case 'conflict':
        get().diskChanged(outcome.change)
        return false
      case 'canceled':
        return false
      case 'failed':
        say(outcome.error, 'save_failed')
        return false
    }
  }

  return {
    follow(before) {
      for (const id of baselines.keys()) if (!find(id)?.dirty) baselines.delete(id)
      for (const { id, value, loaded } of get().documents) {
        const old = before.find((document) => document.id === id)
        if (!old || old.value === value) continue
        // Whoever has changed it: the disk, an import, a second editor.
        if (old.loaded === false) historyOf(id).restart(value)
        else if (loaded !== false) historyOf(id).edit(old.value, value)
      }
    },

    update(id, value) {
      const document = find(id)
      if (!document || document.value === value) return
      forgetPieces((text) => text === document.value)
      const begun = rules.baselineOf(document) ?? baselines.get(id)
      if (begun) baselines.set(id, begun)
      patch(id, rules.typed(document, value, begun))
    },

    async save(id) {
      flushEdits()
      const document = find(id)
      if (!document) return false
      if (document.recoveryBodyMissing) {
        say(document.error ?? bodyMissing)
        return false
      }
      // Without its text there is nothing to write, and the file is as it should be.
      if (document.loaded === false) return true
      const running = saves.get(id)
      if (running) {
        if (running.value === document.value) return running.task
        return (await running.task) && get().save(id)
      }
      const task = write(document).finally(() => {
        saves.delete(id)
        set({ saving: [...saves.keys()] })
      })
      saves.set(id, { value: document.value, task })
      set({ saving: [...saves.keys()] })
      return task
    },

    diskChanged(change) {
      if (change.error) return say(change.error)
      // A document that is being edited must not be taken for a clean one.
      flushEdits()
      const { id, value, hash } = change
      const document = find(id)
      if (!document) return
      const verdict = rules.judge(document, change)
      if (verdict === 'conflict') return set({ conflicts: [...otherConflicts(id), change] })
      // A text that nobody sees is read from the disk when it is wanted.
      if (verdict === 'unseen') patch(id, { hash, error: undefined })
      else dropConflict(id)
      if (verdict === 'taken') patch(id, { value: value!, hash, dirty: false, error: undefined })
      if (verdict !== 'settled') void advanceBaseline(change)
    },

    resolve(id, takeDisk) {
      const change = get().conflicts.find((conflict) => conflict.id === id)
      if (!change) return
      // What an editor still holds belongs to the text that is decided about.
      flushEdits()
      const document = find(id)
      if (document) patch(id, rules.resolved(document, change, takeDisk))
      dropConflict(id)
      say(null)
      void advanceBaseline(change)
    },
  }
}
