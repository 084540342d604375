/*
 * Puts the rail of environments and document servers beside the detail of whichever is selected,
 * with import and export above. The selection lives here as a kind and an id, and the object
 * behind it is looked up on each render, so it cannot outlast an environment that has been
 * deleted. Environments come from the variables store and servers from the open document; the rail
 * and the import report back by setting the selection.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { serversOf } from '../../openapi/reading/servers'
import { downloadText } from '../../platform/files/download'
import { serverRows } from '../../request/model/server-rows'
import { Button } from '../../ui-kit/button'
import { FileDown, FileUp } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { useActiveSpec } from '../active-document/active-spec'
import { namesSigningIn } from '../requests/auth-storage'
import { useEnvironmentSaveState } from '../variables/environment-storage'
import { useVariablesStore } from '../variables/variables-store'
import { addEnvironment } from './change-variables'
import { DocumentServerDetail } from './document-server-detail'
import { EnvironmentDetail } from './environment-detail'
import { EnvironmentFileInput } from './environment-file-input'
import { EnvironmentRail, type Selection } from './environment-rail'
import { exportPostmanEnvironment } from './postman-environment'
import { serverName } from './server-name'
import { SharedVariablesDetail } from './shared-variables-detail'
import './environment-panel.css'

interface EnvironmentPanelProps {
  /** An environment that was made just now. */
  newId?: string
  /** A variable whose value somebody has come to type. */
  missing?: string
}

/** The user's environments and variables, beside the servers of the open document. */
export function EnvironmentPanel({ newId, missing }: EnvironmentPanelProps) {
  const { t } = useTranslation()
  const environments = useVariablesStore((state) => state.servers)
  const document = useActiveSpec((state) => state.whole)
  // Worked out from the open document and not kept in state, so the list follows its edits. It is
  // empty while there is no document.
  const serversOfDocument = document ? serverRows(serversOf(document), 'doc-server-', serverName) : []
  // Runs only on mounting, so later changes of the props do not move the selection. A new
  // environment goes first, then the home of the missing variable, then the environment in use. If
  // none is in use, the lookup below finds nothing and the fallback applies.
  const [chosen, setChosen] = useState<Selection>(() => {
    const { activeServerId, servers, variables } = useVariablesStore.getState()
    const home = variables.find(({ id }) => id === missing)?.serverId
    // A missing variable that belongs to none of the user's environments, such as a global one, is
    // looked for in the shared view.
    if (missing && !servers.some(({ id }) => id === home)) return { kind: 'shared' }
    // Else whoever comes here mostly means the one in use.
    return { kind: 'env', id: newId ?? home ?? activeServerId }
  })
  // Decides whose name field takes the focus. An import does not set it, so an imported
  // environment opens without that.
  const [newestId, setNewestId] = useState(newId)
  const filePicker = useRef<HTMLInputElement>(null)
  const [importFailed, setImportFailed] = useState(false)

  // The first environment, or the shared view when there is none. With A and B in the list,
  // deleting B while it is in view leads to A, and deleting A after that leads to the shared
  // variables.
  const fallback: Selection = environments[0] ? { kind: 'env', id: environments[0].id } : { kind: 'shared' }
  // Gives undefined for the shared view, which has no object behind it.
  const find = (selection: Selection) => {
    switch (selection.kind) {
      case 'env':
        return environments.find(({ id }) => id === selection.id)
      case 'doc':
        return serversOfDocument.find(({ id }) => id === selection.id)
    }
  }
  // What was chosen may be gone.
  const selection = chosen.kind === 'shared' || find(chosen) ? chosen : fallback
  // Looked up again, because the selection may now be the fallback and not what was chosen.
  const selected = find(selection)
  const environment = selection.kind === 'env' ? selected : undefined

  // The button is disabled without an environment, which is what the assertion relies on. The
  // variables are read at the click, so the file holds what is stored at that moment.
  function exportFile() {
    const { variables } = useVariablesStore.getState()
    const text = exportPostmanEnvironment(environment!, variables, namesSigningIn())
    downloadText('environment.postman_environment.json', text, 'application/json')
  }

  // The detail is keyed by the environment's id, so choosing another one mounts it afresh. Without
  // the key, an open delete question would carry over to the next environment.
  return (
    <div className="kr-environment-panel">
      <EnvironmentStorageNotice />
      <div className="kr-environment-tools">
        <Button size="xs" leadingIcon={<FileUp />} onClick={() => filePicker.current!.click()}>
          {t('environment.postman.import')}
        </Button>
        <EnvironmentFileInput
          ref={filePicker}
          onImport={(id) => {
            // Clears the error of an earlier attempt, which would otherwise stay beside the
            // imported environment.
            setImportFailed(false)
            setChosen({ kind: 'env', id })
          }}
          onFail={() => setImportFailed(true)}
        />
        <Button size="xs" leadingIcon={<FileDown />} disabled={!environment} onClick={exportFile}>
          {t('environment.postman.export')}
        </Button>
        <span>{t('environment.postman.omitted')}</span>
      </div>
      {importFailed && <Notice variant="danger">{t('environment.postman.invalid')}</Notice>}
      <div className="kr-environment-panes">
        <EnvironmentRail
          environments={environments}
          documentServers={serversOfDocument}
          selection={selection}
          onSelect={setChosen}
          onAdd={() => {
            const id = addEnvironment()
            // Set together with the selection, so that the detail already mounts as a new one; its
            // autofocus works only on mounting.
            setNewestId(id)
            setChosen({ kind: 'env', id })
          }}
        />
        {environment && (
          <EnvironmentDetail
            key={environment.id}
            environment={environment}
            isNew={environment.id === newestId}
          />
        )}
        {selection.kind === 'doc' && <DocumentServerDetail server={selected!} />}
        {selection.kind === 'shared' && <SharedVariablesDetail />}
      </div>
    </div>
  )
}

/**
 * Tells where the variables are kept, and adds an error while the last known state of saving is a
 * failure.
 */
function EnvironmentStorageNotice() {
  const { t } = useTranslation()
  const hasFailed = useEnvironmentSaveState((state) => state.failed)
  // Only an explicit false counts. Where there is no shellApi the comparison gives false as well,
  // and the other hint is shown.
  const isOnServer = window.shellApi?.seesFilePaths === false
  return (
    <>
      <p className="kr-environment-storage">
        {t(isOnServer ? 'environment.sharedOnServerHint' : 'environment.sharedStorageHint')}
      </p>
      {hasFailed && <Notice variant="danger">{t('environment.storageError')}</Notice>}
    </>
  )
}
