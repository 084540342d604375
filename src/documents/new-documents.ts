import { flushEdits } from '../base/held-edits'
import { newId } from '../base/id'
import { granted } from '../bridge/answers'
import type { WorkspaceDocument as HostDocument } from '../bridge/services/workspace'
import { i18n } from '../locales/i18n'
import { newSpecSkeleton } from '../openapi/edit/new-spec-skeleton'
import { isLineDown } from '../platform/line-state'
import type { DocumentState, DocumentStore } from './document-state'
import { firstOpen, mergeOpenedDocuments, type WorkspaceDocument } from './workspace-document'
import { workspaceHost } from './workspace-host'

type Actions = Pick<DocumentStore, 'create' | 'open' | 'openPaths' | 'importText'>

/** How documents come into the list; not before `started`, when those of the last time are there. */
export function newDocuments(
  { get, set, say }: DocumentState,
  started: () => Promise<void> | undefined,
): Actions {
  const append = (document: WorkspaceDocument) => {
    set(({ documents }) => ({ documents: [...documents, document], activeId: document.id }))
    say(null)
  }

  /** A host that can't be reached just now learns of a new document when that is saved. */
  const unregistered = () => ({
    ...{ id: newId(), path: null, hash: null, closed: false, dirty: true },
    ...(workspaceHost() && { recoveryPending: true }),
  })

  const showOpened = (opened: HostDocument[]) => {
    // A document that is being edited must not be taken for a clean one.
    flushEdits()
    const documents = mergeOpenedDocuments(get().documents, opened)
    const isOpen = (id: string | null) => documents.some((document) => document.id === id && !document.closed)
    const { activeId } = get()
    set({ documents, activeId: opened[0]?.id ?? (isOpen(activeId) ? activeId : firstOpen(documents)) })
    say(null)
  }

  return {
    async create(title) {
      await started()
      const name = title || i18n.t('common.untitledApi')
      try {
        const host = workspaceHost()
        if (host && !isLineDown()) {
          const answer = await host.createDocument({ title: name })
          if (!answer.success) return say(answer.error)
          append({ ...answer.document, closed: false, dirty: true })
        } else {
          append({ ...unregistered(), name, value: newSpecSkeleton(name) })
        }
      } catch (error) {
        say(String(error))
      }
    },

    async open() {
      await started()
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
      await started()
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
      await started()
      try {
        const host = workspaceHost()
        let document: WorkspaceDocument = { ...unregistered(), name, value }
        if (host && !isLineDown()) {
          // The text stays here: to send it there and back would hold up the page.
          const answer = await host.importDocument({ name })
          if (!answer.success) {
            say(answer.error)
            return { ok: false, ...(answer.code && { code: answer.code }), error: answer.error }
          }
          document = { ...answer.document, value, closed: false, dirty: true }
        }
        append(document)
        return { ok: true, documentId: document.id }
      } catch (error) {
        say(String(error))
        return { ok: false, error: String(error) }
      }
    },
  }
}
