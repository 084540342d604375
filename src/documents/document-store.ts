/*
 * Builds the store that holds the open documents and keeps three sides in step: the user's edits,
 * the host with the files, and the drafts. A start restores the drafts, compares them with the
 * host, passes on what changed on the disk and then loads the text of the active document; other
 * texts are fetched when their document is selected. Saving, disk changes and conflicts come from
 * `documentTexts`, creating and opening from `newDocuments`, and all of them work on the same
 * state. A subscription passes changed documents on to the drafts, so the actions here needn't do
 * it.
 */
import { create, type StoreApi, type UseBoundStore } from 'zustand'
import { errorText } from '../base/error-text'
import { onHeldEdit } from '../base/held-edits'
import { granted } from '../bridge/answers'
import { i18n } from '../locales/i18n'
import type { DocumentDrafts } from './document-drafts'
import { type DocumentStore, stateOf } from './document-state'
import { documentTexts } from './document-texts'
import { newDocuments } from './new-documents'
import { reconcileWithHost } from './reconcile-with-host'
import { firstOpen, isListed, mergeDocumentRecord } from './workspace-document'
import { workspaceHost } from './workspace-host'

const draftsUnread = 'Unsaved edits of earlier could not be read. They are kept; start Korrindal again.'

export function createDocumentStore(drafts: DocumentDrafts): UseBoundStore<StoreApi<DocumentStore>> {
  // Number of the latest selection. One that finishes its loading and finds another number here
  // has been overtaken and must not touch the state.
  let selections = 0
  let initialized: Promise<void> | undefined

  return create<DocumentStore>()((set, get, store) => {
    const state = stateOf(store)
    const { find, patch, say, dropConflict } = state
    const { follow, ...texts } = documentTexts(state)

    /** Fetches a document's text. On failure the record says why. */
    const load = async (id: string): Promise<void> => {
      // The hash before the request. Comparing it afterwards shows whether a disk change was heard
      // of while waiting.
      const known = find(id)?.hash
      try {
        const { document } = granted(await workspaceHost()!.loadDocument(id))
        const current = find(id)
        // Another program wrote while the text was on its way: the host has told, and tells it once.
        if (current && current.hash !== known && current.hash !== document.hash) return load(id)
        // A document that was removed while its text was on the way isn't put back.
        if (current) {
          // Edits that were made meanwhile stay.
          const loaded = mergeDocumentRecord(document, current)
          set(({ documents }) => ({ documents: documents.map((each) => (each.id === id ? loaded : each)) }))
        }
      } catch (error) {
        // Noted on the record and thrown on, because each caller has its own answer to a failure:
        // one moves to the next document, the other stays where it is.
        patch(id, { error: errorText(error) })
        throw error
      }
    }

    /** The active document must have its text: one that can't be read gives way to the next that can. */
    const loadActive = async () => {
      // Comes to an end because every document that fails has its error set and is left out of the
      // next choice. With none left, `activeId` is null and the check below returns.
      for (;;) {
        const active = find(get().activeId)
        if (active?.loaded !== false || !workspaceHost()) return
        try {
          // A document that failed before is passed over without asking the host again.
          if (active.error) throw new Error(active.error)
          await load(active.id)
        } catch (error) {
          // The user has moved on while this was loading, and the failure may not pull them away
          // from there.
          if (get().activeId !== active.id) return
          say(String(error))
          set({ lostId: active.path && active.id })
          set({ activeId: firstOpen(get().documents.filter((document) => !document.error)) })
        }
      }
    }

    onHeldEdit(() => drafts.keep(get()))
    // `follow` gets the documents as they were before and runs ahead of the drafts. Until `ready`
    // is set the loading here is left out, as `initialize` does it itself.
    store.subscribe(({ documents, activeId, ready }, before) => {
      if (documents !== before.documents) follow(before.documents)
      if (documents !== before.documents || activeId !== before.activeId) drafts.keep({ documents, activeId })
      if (ready && (!before.ready || activeId !== before.activeId)) void loadActive()
    })

    return {
      documents: [],
      activeId: null,
      ready: false,
      error: null,
      errorCode: null,
      lostId: null,
      saving: [],
      conflicts: [],

      ...newDocuments(state, () => initialized),
      ...texts,

      save(id) {
        const saving = texts.save(id)
        // What goes into the file is also the latest draft: else an end just after that would leave an older one, and the
        // next start take our own text for another program's.
        void drafts.flush()
        return saving
      },

      initialize() {
        // A second call gets the promise of the first, so the start runs once however many ask for
        // it.
        initialized ??= (async () => {
          let unread = false
          try {
            const stored = await drafts.restore().catch((error) => {
              console.error('[documents] drafts could not be read:', error)
              unread = true
              return { documents: [], activeId: null }
            })
            set(stored)
            const host = workspaceHost()
            if (host) {
              const { changes, ...reconciled } = await reconcileWithHost(host, stored)
              set(reconciled)
              // Only after the reconciled records are set, since each change is judged against the
              // document it belongs to.
              changes.forEach(get().diskChanged)
            }
            const documents = get().documents.filter(isListed)
            const active = documents.find(({ id, closed }) => id === get().activeId && !closed)
            set({ documents, activeId: active?.id ?? firstOpen(documents) })
            await loadActive()
          } catch (error) {
            say(String(error))
          }
          // Said last, so that no message from the steps before can cover it.
          if (unread) say(draftsUnread)
          set({ ready: true })
        })()
        return initialized
      },

      close(id) {
        const document = find(id)
        // Without a path there is no file to open it from again, so closing removes it. Its result
        // isn't waited for.
        if (document && !document.path) return void get().remove(id)
        patch(id, { closed: true })
        const { documents, activeId } = get()
        // The documents are read after the patch, so the one just closed already counts as closed.
        if (activeId === id) set({ activeId: firstOpen(documents) })
        say(null)
      },

      async remove(id) {
        try {
          const answer = await workspaceHost()?.removeDocument(id)
          // A document the host doesn't know is as good as removed. Without a host `answer` is
          // undefined, and it is only taken from the list.
          if (answer?.success === false && answer.code !== 'not_found') {
            say(answer.error || i18n.t('workspace.removeFailed'))
            return false
          }
        } catch (error) {
          say(String(error))
          return false
        }
        const documents = get().documents.filter((document) => document.id !== id)
        set(({ activeId }) => ({ documents, activeId: activeId === id ? firstOpen(documents) : activeId }))
        dropConflict(id)
        say(null)
        return true
      },

      async select(id) {
        const selection = ++selections
        const { activeId } = get()
        const document = find(id)
        if (!document) return
        const host = workspaceHost()
        const needsText = document.loaded === false && host !== undefined
        if (needsText) {
          try {
            await load(id)
          } catch (error) {
            if (selection !== selections) return
            say(String(error))
            if (document.path) set({ lostId: id })
            return
          }
          // `create` can bring another document to the front without raising the counter, so
          // `activeId` is compared as well.
          if (selection !== selections || get().activeId !== activeId) return
        }
        // Nothing to do for a document already in front, unless a message is still shown: then
        // choosing it again clears that.
        if (!needsText && activeId === id && !document.closed && get().error === null) return
        patch(id, { closed: false })
        set({ activeId: id })
        say(null)
        try {
          if (host) granted(await host.selectDocument(id))
        } catch (error) {
          if (selection === selections) say(String(error))
        }
      },

      async relocate(id) {
        try {
          const { document } = granted(await workspaceHost()!.relocateDocument(id))
          if (!document) return
          patch(id, { error: undefined })
          say(null)
          const { value, hash, path } = document
          // The found file is handed over like any other disk change, so edits the document may
          // have are not simply replaced. Selecting comes after it and fetches the text if it is
          // still needed.
          get().diskChanged({ id, value, hash, path: path ?? '', missing: false })
          await get().select(id)
        } catch (error) {
          say(errorText(error))
        }
      },

      moved({ id, path, before }) {
        // Takes what follows the last separator of either kind: 'C:\new\market.yaml' gives
        // 'market.yaml'. With no separator, -1 plus 1 keeps the whole string.
        const nameOf = (file: string) =>
          file.slice(Math.max(file.lastIndexOf('/'), file.lastIndexOf('\\')) + 1)
        const isNamedSo = find(id)?.name === nameOf(before)
        patch(id, { path, error: undefined, ...(isNamedSo && { name: nameOf(path) }) })
        // Only a conflict about a missing file is settled by the move. One about differing texts
        // still needs its answer.
        if (get().conflicts.some((conflict) => conflict.id === id && conflict.missing)) dropConflict(id)
      },

      rename(id, name) {
        if (find(id) && find(id)?.name !== name) patch(id, { name })
      },

      togglePin(id) {
        patch(id, { pinned: !find(id)?.pinned })
      },
    }
  })
}
