import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { ChatPane } from '../../chat/chat-pane'
import { useActiveSpec } from '../active-document/active-spec'
import { useDocumentStore } from '../documents/use-document-store'
import { MainLayout } from '../layout/main-layout'
import { PreviewPane, type PreviewViewMode } from '../preview/preview-pane'
import { Workbench } from '../split/workbench'
import { EditableTitle } from '../widgets/editable-title'

/** One document with everything around it. Another document, or the disk's version of this one, gets a new view. */
export function WorkspaceView({ documentId }: { documentId: string }) {
  const { t } = useTranslation()
  const navigate = useNavigate()
  const current = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId))
  const document = useActiveSpec((state) => state.document)
  const [viewMode, setViewMode] = useState<PreviewViewMode>('visual')
  const { create, rename, update } = useDocumentStore.getState()

  return (
    <MainLayout onDataModel={() => navigate('/models')} onNewSpec={() => void create()}>
      {(collapseButton) => (
        <Workbench
          open
          contentOpen={current !== undefined}
          storageKey="korrindal.workspace.chat.v4"
          label={t('workspace.resizeAssistant')}
          initialSizes={[36, 64]}
          minLeading="380px"
          maxLeading="80%"
          minContent="380px"
          leading={
            <ChatPane
              aiChat={{
                headerLeading: (
                  <>
                    {collapseButton}
                    {current ? (
                      <EditableTitle value={current.name} onChange={(name) => rename(documentId, name)} />
                    ) : (
                      <strong>{t('aiChat.header.assistant')}</strong>
                    )}
                  </>
                ),
              }}
            />
          }
        >
          <PreviewPane
            viewMode={viewMode}
            onViewModeChange={setViewMode}
            hasSelectedPath={Object.keys(document?.paths ?? {}).length > 0}
            previewSpec={document}
            yamlValue={current?.value ?? ''}
            onYamlChange={(text) => update(documentId, text)}
            onSwitchToYaml={() => setViewMode('yaml')}
          />
        </Workbench>
      )}
    </MainLayout>
  )
}
