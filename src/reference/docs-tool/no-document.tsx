import { FileText } from 'lucide-react'
import { type ChangeEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { MAX_IMPORT_BYTES } from '../../documents/import/import-format'
import { openFiles } from '../../documents/import/open-files'
import { useDocumentStore } from '../../documents/use-document-store'
import { workspaceHost } from '../../documents/workspace-host'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'

/** Offers the first document. @param onError gets an empty text when a new attempt begins */
export function NoDocument({ onError }: { onError: (message: string) => void }) {
  const { t } = useTranslation()
  const { create, importText } = useDocumentStore.getState()
  const picker = useRef<HTMLInputElement>(null)

  async function importFile({ target }: ChangeEvent<HTMLInputElement>) {
    const [file] = target.files ?? []
    // The same file may be chosen again.
    target.value = ''
    if (!file) return
    onError('')
    try {
      if (file.size > MAX_IMPORT_BYTES) throw new Error('File exceeds the 5 MB import limit.')
      const outcome = await importText(file.name, await file.text())
      if (!outcome.ok) throw new Error(outcome.error || 'Import failed.')
    } catch (error) {
      onError(errorText(error))
    }
  }

  async function chooseFiles() {
    if (!workspaceHost()) return picker.current?.click()
    onError('')
    await openFiles()
    onError(useDocumentStore.getState().error ?? '')
  }
  return (
    <EmptyState
      icon={<FileText />}
      title={t('docs.emptyPublishTitle')}
      description={t('docs.emptyPublishDescription')}
    >
      <input ref={picker} type="file" hidden accept=".yaml,.yml,.json" onChange={importFile} />
      <Button onClick={() => void create()}>{t('shell.sidebar.newSpecification')}</Button>
      <Button onClick={() => void chooseFiles()}>{t('shell.sidebar.importFile')}</Button>
    </EmptyState>
  )
}
