/*
 * Listens to the document store for saves that have ended and shows a toast for a document whose
 * scripts lie beside it.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { readView, storeView } from '../../documents/remembered-views'
import { hasScriptsBeside } from '../../documents/requests/scripts-beside'
import { useDocumentStore } from '../../documents/use-document-store'
import { appToaster } from '../../ui-kit/app-toaster'

/** Says of each document once, when its file was written, that the scripts of its requests are not in there. */
export function useScriptsNotice(): void {
  const { t } = useTranslation()
  useEffect(
    () =>
      useDocumentStore.subscribe(({ documents, saving }, before) => {
        // A save has ended when the id has left `saving`. A document that is still dirty or has no
        // path doesn't count as written.
        const written = documents.filter(
          ({ id, path, dirty }) => path && !dirty && before.saving.includes(id) && !saving.includes(id),
        )
        for (const { id } of written) {
          // The mark is stored only where scripts are found, so a document without any is looked
          // at again after its next save.
          if (readView('scripts-notice', id) || !hasScriptsBeside(id)) continue
          storeView('scripts-notice', id, true)
          const title = t('workspace.scriptsStay.title')
          const description = t('workspace.scriptsStay.text')
          appToaster.create({ type: 'info', title, description, closable: true })
        }
      }),
    [t],
  )
}
