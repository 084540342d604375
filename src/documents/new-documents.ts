/*
 * Supplies the store actions that add documents, whether created, imported as text or opened from
 * files. Each waits for `started` first, so that the stored list is there before anything is added
 * to it. New texts go through `begin`, which puts them at the end and in front; opened files go
 * through `showOpened`, which merges them with the list. Errors caught on the way are told through
 * `say` rather than thrown.
 */
import { flushEdits } from '../base/held-edits'
import { newId } from '../base/id'
import { granted } from '../bridge/answers'
import type { WorkspaceDocument as HostDocument } from '../bridge/services/workspace'
import { i18n } from '../locales/i18n'
import { unlessLineBreaks } from '../platform/line-state'
import type { DocumentState, DocumentStore } from './document-state'
import { byteOrderMark, firstOpen, mergeOpenedDocuments, type WorkspaceDocument } from './workspace-document'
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

  /** Shows a new document, under the id by which the host knows it. One that can't be reached learns of it later. */
  const begin = (name: string, text: string, known?: string): string => {
    const id = known ?? newId()
    // Only where there is a host that gave no id is the document marked as pending; in a plain
    // browser nobody has to learn of it.
    const isUnknown = workspaceHost() && !known
    // The mark is taken off the text and remembered as a flag, so the editor's value begins with
    // the first real character.
    const hasMark = text.startsWith(byteOrderMark)
    const value = hasMark ? text.slice(1) : text
    const document = { id, name, value, path: null, hash: null, closed: false, dirty: true }
    append({
      ...document,
      ...(hasMark && { hasMark }),
      ...(isUnknown && { recoveryPending: true }),
    })
    return id
  }

  const showOpened = (opened: HostDocument[]) => {
    // A document that is being edited must not be taken for a clean one.
    flushEdits()
    const documents = mergeOpenedDocuments(get().documents, opened)
    // Closed documents stay in the list, so being found there is not enough to be in front.
    const isOpen = (id: string | null) => documents.some((document) => document.id === id && !document.closed)
    const { activeId } = get()
    // The first opened document comes to the front. If none was opened, the active one stays while
    // it is open, and otherwise the first open one takes over.
    set({ documents, activeId: opened[0]?.id ?? (isOpen(activeId) ? activeId : firstOpen(documents)) })
    say(null)
  }

  return {
    async create(title) {
      await started()
      const name = title || i18n.t('common.untitledApi')
      try {
        const { newSpecSkeleton } = await import('../openapi/edit/new-spec-skeleton')
        const host = workspaceHost()
        const answer = host && (await unlessLineBreaks(() => host.createDocument({ title: name })))
        // Only a refusal ends here. With no answer at all the document still begins, under an id
        // made in the page.
        if (answer?.success === false) return say(answer.error)
        begin(name, newSpecSkeleton(name), answer?.document.id)
      } catch (error) {
        say(String(error))
      }
    },

    async open() {
      await started()
      try {
        const { documents, failures = [] } = granted(await workspaceHost()!.openDocuments())
        showOpened(documents)
        // This has to follow `showOpened`, which sets the message to null and would wipe out the
        // failures.
        if (failures.length > 0) say(failures.map(({ path, error }) => `${path}: ${error}`).join('\n'))
        return documents.length > 0
      } catch (error) {
        say(String(error))
        return false
      }
    },

    async openPaths(paths) {
      await started()
      // Gives every path the same error: two paths make two failures, in the shape the host's own
      // answer has.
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

    async importText(given, value) {
      await started()
      const name = given.trim() || i18n.t('common.untitledApi')
      try {
        const host = workspaceHost()
        // The text stays here: to send it there and back would hold up the page.
        const answer = host && (await unlessLineBreaks(() => host.importDocument({ name })))
        if (answer?.success === false) {
          say(answer.error)
          return { ok: false, ...(answer.code && { code: answer.code }), error: answer.error }
        }
        // `begin` runs before the answer is returned, so the id names a document that is already
        // in the list.
        return { ok: true, documentId: begin(name, value, answer?.document.id) }
      } catch (error) {
        say(String(error))
        return { ok: false, error: String(error) }
      }
    },
  }
}
