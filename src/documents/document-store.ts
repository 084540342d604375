import { create, type StoreApi, type UseBoundStore } from 'zustand'
import { errorText } from '../base/error-text'
import { newId } from '../base/id'
import { forgetPieces } from '../base/joined-text'
import { textBlob } from '../base/text-blob'
import { granted } from '../bridge/answers'
import { asLongText } from '../bridge/long-text'
import type { WorkspaceDocument as HostDocument, OpenFailure } from '../bridge/services/workspace'
import { flushEdits, onHeldEdit } from '../editor/pending-edits'
import { i18n } from '../locales/i18n'
import { newSpecSkeleton } from '../openapi/edit/new-spec-skeleton'
import { downloadFile } from '../platform/files/download'
import type { DocumentDrafts } from './document-drafts'
import { bodyMissing, reconcileWithHost } from './reconcile-with-host'
import {
  type DiskChange,
  firstOpen,
  isListed,
  mergeDocumentRecord,
  mergeOpenedDocuments,
  type WorkspaceDocument,
} from './workspace-document'
import { workspaceHost } from './workspace-host'

export interface DocumentStore {
  /** In display order, closed ones included. */
  documents: WorkspaceDocument[]
  activeId: string | null
  /** True once `initialize` has ended, well or not. */
  ready: boolean
  error: string | null
  errorCode: 'save_failed' | null
  /** What the user has to settle: at most one change per document. */
  conflicts: DiskChange[]

  initialize: () => Promise<void>
  create: (title?: string) => Promise<void>
  /** Shows the system's dialog; true when at least one document was opened. */
  open: () => Promise<boolean>
  openPaths: (paths: string[]) => Promise<{ failures: OpenFailure[] }>
  importText: (name: string, text: string) => Promise<ImportOutcome>
  /** Keeps a saved document in the list; an unsaved one goes for good. */
  close: (id: string) => void
  remove: (id: string) => Promise<boolean>
  select: (id: string) => Promise<void>
  update: (id: string, text: string) => void
  rename: (id: string, name: string) => void
  togglePin: (id: string) => void
  save: (id: string) => Promise<boolean>
  diskChanged: (change: DiskChange) => void
  resolve: (id: string, takeDisk: boolean) => void
}

export type ImportOutcome = { ok: true; documentId: string } | { ok: false; code?: string; error: string }

const draftsUnread = 'Unsaved edits of earlier could not be read. They are kept; start Korrindal again.'

export function createDocumentStore(drafts: DocumentDrafts): UseBoundStore<StoreApi<DocumentStore>> {
  /** Text and hash of a clean document as its first edit began. */
  const baselines = new Map<string, { value: string; hash: string | null }>()
  const saves = new Map<string, { value: string; task: Promise<boolean> }>()
  let selections = 0
  let initialized: Promise<void> | undefined

  return create<DocumentStore>()((set, get, store) => {
    const find = (id: string | null) => get().documents.find((document) => document.id === id)
    const patch = (id: string, change: Partial<WorkspaceDocument>) =>
      set(({ documents }) => ({
        documents: documents.map((document) => (document.id === id ? { ...document, ...change } : document)),
      }))
    const say = (error: string | null, errorCode: DocumentStore['errorCode'] = null) =>
      set({ error, errorCode })
    const dropConflict = (id: string) => {
      const conflicts = get().conflicts.filter((conflict) => conflict.id !== id)
      if (conflicts.length < get().conflicts.length) set({ conflicts })
    }

    const append = (document: WorkspaceDocument) => {
      set(({ documents }) => ({ documents: [...documents, document], activeId: document.id }))
      say(null)
    }

    const showOpened = (opened: HostDocument[]) => {
      // A document that is being edited must not be taken for a clean one.
      flushEdits()
      const documents = mergeOpenedDocuments(get().documents, opened)
      const isOpen = (id: string | null) =>
        documents.some((document) => document.id === id && !document.closed)
      const { activeId } = get()
      set({ documents, activeId: opened[0]?.id ?? (isOpen(activeId) ? activeId : firstOpen(documents)) })
      say(null)
    }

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

    /** Fetches a document's text. On failure the record says why. */
    const load = async (id: string): Promise<void> => {
      const known = find(id)?.hash
      try {
        const { document } = granted(await workspaceHost()!.loadDocument(id))
        const current = find(id)
        // Another program wrote while the text was on its way: the host has told, and tells it once.
        if (current && current.hash !== known && current.hash !== document.hash) return load(id)
        // Edits that were made meanwhile stay.
        if (current && !current.dirty) {
          const loaded = mergeDocumentRecord(document, current)
          set(({ documents }) => ({ documents: documents.map((each) => (each.id === id ? loaded : each)) }))
        }
      } catch (error) {
        patch(id, { error: errorText(error) })
        throw error
      }
    }

    /** The active document must have its text: one that can't be read gives way to the next that can. */
    const loadActive = async () => {
      for (;;) {
        const active = find(get().activeId)
        if (active?.loaded !== false || !workspaceHost()) return
        try {
          if (active.error) throw new Error(active.error)
          await load(active.id)
        } catch (error) {
          if (get().activeId !== active.id) return
          say(String(error))
          set({ activeId: firstOpen(get().documents.filter((document) => !document.error)) })
        }
      }
    }

    const writeToDisk = async (document: WorkspaceDocument): Promise<boolean> => {
      const host = workspaceHost()!
      const { id, value, path, name } = document
      if (document.recoveryPending) {
        granted(await host.createDocument({ id }))
        patch(id, { recoveryPending: undefined })
      }
      const text = await asLongText(value)
      const answer = await host.saveDocument({ id, value: text, hash: document.hash, ...(!path && { name }) })
      if (!answer.success) {
        const taken = answer.code === 'document_already_open'
        say(taken ? i18n.t('workspace.saveTargetOpen') : answer.error, 'save_failed')
        return false
      }
      if (answer.conflict) {
        get().diskChanged(answer.conflict)
        return false
      }
      if (answer.canceled) return false
      const saved = answer.document
      if (!saved?.path || typeof saved.hash !== 'string') {
        throw new Error('Save did not return a valid document. Your edits have been retained.')
      }
      const current = find(id)
      if (current) {
        // Typing back to what was just saved makes the document clean again.
        baselines.set(id, { value, hash: saved.hash })
        patch(id, {
          path: saved.path,
          hash: saved.hash,
          name: path || current.name !== name ? current.name : saved.name,
          dirty: Boolean(answer.warning) || current.value !== value,
        })
      }
      say(answer.warning ?? null)
      return true
    }

    const download = async ({ id, name, value }: WorkspaceDocument) => {
      const fileName = /\.(ya?ml|json)$/i.test(name) ? name : `${name}.yaml`
      downloadFile(fileName, [await textBlob(value)], 'application/yaml')
      patch(id, { dirty: find(id)?.value !== value })
      return true
    }

    const write = async (document: WorkspaceDocument): Promise<boolean> => {
      if (get().conflicts.some(({ id }) => id === document.id)) {
        say(i18n.t('workspace.reviewExternalChange'))
        return false
      }
      try {
        return await (workspaceHost() ? writeToDisk : download)(document)
      } catch (error) {
        say(errorText(error), 'save_failed')
        return false
      }
    }

    onHeldEdit(() => drafts.keep(get()))
    store.subscribe(({ documents, activeId, ready }, before) => {
      if (documents !== before.documents) {
        for (const id of baselines.keys()) if (!find(id)?.dirty) baselines.delete(id)
      }
      if (documents !== before.documents || activeId !== before.activeId) drafts.keep({ documents, activeId })
      if (ready && (!before.ready || activeId !== before.activeId)) void loadActive()
    })

    return {
      documents: [],
      activeId: null,
      ready: false,
      error: null,
      errorCode: null,
      conflicts: [],

      initialize() {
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
              changes.forEach(get().diskChanged)
            }
            const documents = get().documents.filter(isListed)
            const active = documents.find(({ id, closed }) => id === get().activeId && !closed)
            set({ documents, activeId: active?.id ?? firstOpen(documents) })
            await loadActive()
          } catch (error) {
            say(String(error))
          }
          if (unread) say(draftsUnread)
          set({ ready: true })
        })()
        return initialized
      },

      async create(title) {
        await initialized
        const name = title || i18n.t('common.untitledApi')
        try {
          const host = workspaceHost()
          if (host) {
            const answer = await host.createDocument({ title: name })
            if (!answer.success) return say(answer.error)
            append({ ...answer.document, closed: false, dirty: true })
          } else {
            const value = newSpecSkeleton(name)
            append({ id: newId(), name, value, path: null, hash: null, closed: false, dirty: true })
          }
        } catch (error) {
          say(String(error))
        }
      },

      async open() {
        await initialized
        try {
          const { documents, failures = [] } = granted(await workspaceHost()!.openDocuments())
          showOpened(documents)
          if (failures.length > 0) say(failures.map(({ path, error }) => `${path}: ${error}`).join('\n'))
          return documents.length > 0
        } catch (error) {
          say(String(error))
          return false
        }
      },

      async openPaths(paths) {
        await initialized
        const refuse = (error: string) => ({ failures: paths.map((path) => ({ path, error })) })
        const host = workspaceHost()
        if (!host) return refuse(i18n.t('workspace.nativeUnavailable'))
        if (paths.length === 0) return { failures: [] }
        try {
          const { documents, failures } = granted(await host.openPaths(paths))
          showOpened(documents)
          return { failures }
        } catch (error) {
          say(String(error))
          return refuse(String(error))
        }
      },

      async importText(name, value) {
        await initialized
        try {
          const host = workspaceHost()
          let document: HostDocument = { id: newId(), name, value, path: null, hash: null }
          if (host) {
            // The text stays here: to send it there and back would hold up the page.
            const answer = await host.importDocument({ name })
            if (!answer.success) {
              say(answer.error)
              return { ok: false, ...(answer.code && { code: answer.code }), error: answer.error }
            }
            document = { ...answer.document, value }
          }
          append({ ...document, closed: false, dirty: true })
          return { ok: true, documentId: document.id }
        } catch (error) {
          say(String(error))
          return { ok: false, error: String(error) }
        }
      },

      close(id) {
        const document = find(id)
        if (document && !document.path) return void get().remove(id)
        patch(id, { closed: true })
        const { documents, activeId } = get()
        if (activeId === id) set({ activeId: firstOpen(documents) })
        say(null)
      },

      async remove(id) {
        try {
          const answer = await workspaceHost()?.removeDocument(id)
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
            if (selection === selections) say(String(error))
            return
          }
          if (selection !== selections || get().activeId !== activeId) return
        }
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

      update(id, value) {
        const document = find(id)
        if (!document || document.value === value) return
        forgetPieces((text) => text === document.value)
        if (!document.dirty && document.loaded !== false) {
          baselines.set(id, { value: document.value, hash: document.hash })
        }
        const baseline = baselines.get(id)
        const dirty = baseline?.hash !== document.hash || baseline.value !== value
        patch(id, {
          ...{ value, dirty, loaded: true },
          // What is typed into an empty placeholder is a text of its own, to be compared with the disk.
          ...(document.recoveryBodyMissing && {
            recoveryBodyMissing: undefined,
            error: undefined,
            hash: null,
          }),
        })
      },

      rename(id, name) {
        if (find(id) && find(id)?.name !== name) patch(id, { name })
      },

      togglePin(id) {
        patch(id, { pinned: !find(id)?.pinned })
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
        const task = write(document).finally(() => saves.delete(id))
        saves.set(id, { value: document.value, task })
        return task
      },

      diskChanged(change) {
        if (change.error) return say(change.error)
        // A document that is being edited must not be taken for a clean one.
        flushEdits()
        const { id, value, hash, missing } = change
        const document = find(id)
        if (!document) return
        const { dirty, recoveryBodyMissing } = document
        if (document.loaded === false && !recoveryBodyMissing) {
          // Nothing of it is on the screen: its text is read from the disk when it is wanted.
          patch(id, { hash, error: undefined })
          void advanceBaseline(change)
        } else if (
          !missing &&
          value !== null &&
          !recoveryBodyMissing &&
          (!dirty || value === document.value)
        ) {
          patch(id, { value, hash, dirty: false, error: undefined })
          dropConflict(id)
          void advanceBaseline(change)
        } else if (missing || hash === null || hash !== document.hash || recoveryBodyMissing) {
          set(({ conflicts }) => ({
            conflicts: [...conflicts.filter((conflict) => conflict.id !== id), change],
          }))
        } else {
          // The file is back at the state that the edits began with.
          dropConflict(id)
        }
      },

      resolve(id, takeDisk) {
        const change = get().conflicts.find((conflict) => conflict.id === id)
        if (!change) return
        // What an editor still holds belongs to the text that is decided about.
        flushEdits()
        const { value, hash } = change
        const taken = takeDisk && value !== null
        patch(
          id,
          taken
            ? {
                ...{ value, hash, dirty: false, recoveryBodyMissing: undefined, error: undefined },
                revision: (find(id)?.revision ?? 0) + 1,
              }
            : { hash, dirty: true },
        )
        dropConflict(id)
        say(null)
        void advanceBaseline(change)
      },
    }
  })
}
