import { errorText } from '../base/error-text'
import { flushEdits, saveEdits } from '../base/held-edits'
import { forgetPieces } from '../base/joined-text'
import { granted } from '../bridge/answers'
import { historyOf } from '../editor/document-history'
import { applyEdits } from '../editor/engine/apply-edits'
import { i18n } from '../locales/i18n'
import * as rules from './document-rules'
import type { DocumentState, DocumentStore } from './document-state'
import { tellArrival } from './merge/arrivals'
import type { MergeEdits } from './merge/merge-edits'
import { mergeInPage } from './merge/merge-in-page'
import { bodyMissing } from './reconcile-with-host'
import type { Conflict, DiskChange, WorkspaceDocument } from './workspace-document'
import { workspaceHost } from './workspace-host'
import { writeDocument } from './write-document'

type Actions = Pick<DocumentStore, 'update' | 'save' | 'diskChanged' | 'resolve'>

/** Edits that are brought together with a state of the file. */
interface Merge {
  hash: string | null
  own: string
  task?: Promise<void>
}

/** The texts of documents, between the user who edits them and the disk. */
export function documentTexts(
  state: DocumentState,
): Actions & { follow: (before: WorkspaceDocument[]) => void } {
  const { get, set, find, patch, say, otherConflicts, dropConflict } = state
  /** Only the latest of each document counts. */
  const merges = new Map<string, Merge>()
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

  const hasConflict = (id: string) => get().conflicts.some((conflict) => conflict.id === id)
  const ask = (conflict: Conflict) => set({ conflicts: [...otherConflicts(conflict.id), conflict] })

  const settle = (change: DiskChange, text: string) => {
    patch(change.id, rules.joined(text, change))
    dropConflict(change.id)
    void advanceBaseline(change)
  }

  /**
   * Brings the edits, if there are any, and what another program has written together; asks where both have changed the
   * same. Only the lines that differ are exchanged: a cursor between them stays where it is.
   */
  const join = (change: DiskChange, before: WorkspaceDocument): void | Promise<void> => {
    const { id, hash } = change
    const { value: own, dirty } = before
    const merge: Merge = { hash, own }
    merges.set(id, merge)
    const take = ({ edits, withDisk }: MergeEdits) => {
      if (merges.get(id) !== merge) return
      merges.delete(id)
      flushEdits()
      const document = find(id)
      // Somebody has typed on.
      if (document?.value !== own) return get().diskChanged(change)
      const text = applyEdits(own, edits)
      if (withDisk)
        return ask({ ...change, merged: { from: own, own: text, disk: applyEdits(own, withDisk) } })
      historyOf(id).join(own, edits, text)
      settle(change, text)
      if (dirty && edits.length > 0) tellArrival({ id, name: document.name, before: own, after: text })
    }
    const merged = mergeInPage({ base: rules.baselineOf(before)!.value, own, disk: change.value! })
    if (!(merged instanceof Promise)) return take(merged)
    merge.task = merged.then(take, () => {
      if (merges.get(id) !== merge) return
      merges.delete(id)
      // Then it is one text or the other.
      if (find(id)?.dirty) ask({ id, path: change.path, value: change.value, hash, missing: false })
      else settle(change, change.value!)
    })
    return merge.task
  }

  const write = async (document: WorkspaceDocument): Promise<boolean> => {
    const { id, value } = document
    if (hasConflict(id)) {
      say(i18n.t('workspace.reviewExternalChange'))
      return false
    }
    try {
      await register(document)
    } catch (error) {
      say(errorText(error), 'save_failed')
      return false
    }
    const outcome = await writeDocument(document, rules.baselineOf(document))
    const current = find(id)
    switch (outcome.kind) {
      case 'saved': {
        const { file, warning } = outcome
        if (current) patch(id, rules.saved(current, document, file, Boolean(warning)))
        say(warning ?? null)
        return true
      }
      case 'downloaded':
        patch(id, { dirty: current?.value !== value })
        return true
      case 'conflict': {
        // Who saves a text wants it in a file, also one that was never edited here.
        if (outcome.change.missing) ask(outcome.change)
        else await get().diskChanged(outcome.change)
        const merged = find(id)
        if (!merged || hasConflict(id)) return false
        return !merged.dirty || write(merged)
      }
      case 'canceled':
        return false
      case 'failed':
        say(outcome.error, 'save_failed')
        return false
    }
  }

  return {
    follow(before) {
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
      patch(id, rules.typed(document, value))
      // The question waits until its user rests, and is about what stands there then.
      const asked = get().conflicts.find((conflict) => conflict.id === id)
      if (asked?.merged) void get().diskChanged(asked)
    },

    async save(id) {
      saveEdits()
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
      const running = merges.get(id)
      if (running?.hash === hash && running.own === document.value) return running.task
      merges.delete(id)
      const verdict = rules.judge(document, change)
      if (verdict === 'changed') return join(change, document)
      if (verdict === 'conflict') return ask(change)
      if (verdict === 'away') return
      if (verdict === 'same') return settle(change, value!)
      if (verdict === 'settled') return dropConflict(id)
      // A text that nobody sees is read from the disk when it is wanted.
      patch(id, { hash, error: undefined })
      void advanceBaseline(change)
    },

    resolve(id, takeDisk) {
      // What an editor still holds belongs to the text that is decided about.
      flushEdits()
      const change = get().conflicts.find((conflict) => conflict.id === id)
      if (!change) return
      const document = find(id)
      const { merged } = change
      // Asked about an earlier text: a long one takes a moment to be brought together with what was typed last.
      if (merged && merged.from !== document?.value) return void get().diskChanged(change)
      if (document) patch(id, rules.resolved(document, change, takeDisk))
      dropConflict(id)
      say(null)
      void advanceBaseline(change)
    },
  }
}
