/*
 * Has a worker rewrite a document's text and puts the result into the store if the text is still
 * the one that was sent. Otherwise the loop starts over with the newer text, so an edit made
 * during the wait is not lost. Whatever fails on the way ends in an error toast and not in a
 * rejection.
 */
import { errorText } from '../../base/error-text'
import { textBlob } from '../../base/text-blob'
import { partOf } from '../../base/text-change'
import { i18n } from '../../locales/i18n'
import { versionInText } from '../../openapi/version'
import { timedWorker } from '../../platform/timed-worker'
import { appToaster, showErrorToast } from '../../ui-kit/app-toaster'
import { changeText } from '../active-document/edit-document'
import { useDocumentStore } from '../use-document-store'
import type { WorkspaceDocument } from '../workspace-document'
import { textOfLostComments } from './lost-comments'
import type { Upgraded } from './upgrade.worker'

const run = timedWorker<Blob, Upgraded>(
  () => new Worker(new URL('./upgrade.worker.ts', import.meta.url), { type: 'module', name: 'upgrade' }),
  120_000,
)

export function canUpgrade({ value, loaded }: WorkspaceDocument): boolean {
  // A version that begins after the first 10,000 characters counts as none.
  const version = versionInText(partOf(value, 0, 10_000))
  return loaded !== false && version !== undefined && version !== '3.2'
}

/** Writes a document in the terms of OpenAPI 3.2; one step takes it back. */
export async function upgradeDocument(documentId: string): Promise<void> {
  const current = () => useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  try {
    for (let isDone = false; !isDone; ) {
      const before = current()
      // Also the way out when the document goes during the wait: the comparison below fails, and
      // the next turn ends here.
      if (!before) return
      const { text, lostComments } = await run(await textBlob(before.value))
      // Somebody has typed on.
      if (current()?.value !== before.value) continue
      // No `await` may come between the comparison and this call, or an edit could slip in and be
      // overwritten.
      changeText(documentId, () => text)
      isDone = true
      appToaster.create({
        type: 'info',
        title: i18n.t('workspace.upgraded', { name: before.name }),
        ...(lostComments.length > 0 && { description: textOfLostComments(lostComments) }),
      })
    }
  } catch (error) {
    showErrorToast(i18n.t('workspace.editFailed'), errorText(error), 'document-edit')
  }
}
