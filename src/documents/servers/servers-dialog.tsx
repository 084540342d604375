import { useTranslation } from 'react-i18next'
import { listOf, textOf } from '../../base/record'
import type { Server } from '../../openapi/document'
import { withMemberBeforePaths } from '../../openapi/edit/before-paths'
import { IconButton } from '../../ui-kit/icon-button'
import { Trash2 } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { useActiveSpec } from '../active-document/active-spec'
import { tryToChange } from '../active-document/edit-document'
import { DebouncedCommitInput } from '../environment/debounced-commit-input'
import './servers-dialog.css'

interface ServersDialogProps {
  documentId: string
  onClose: () => void
}

/** Where the API of the active document can be reached. */
export function ServersDialog({ documentId, onClose }: ServersDialogProps) {
  const { t } = useTranslation()
  const document = useActiveSpec((spec) => spec.document)
  const servers = listOf(document?.servers) as Server[]

  const change = (edit: (servers: Server[]) => Server[]) =>
    tryToChange(documentId, 'Changing the servers', (document) =>
      withMemberBeforePaths(document, 'servers', edit(listOf(document.servers) as Server[])),
    )
  const set = (place: number, patch: Partial<Server>) =>
    change((known) => known.toSpliced(place, 1, { url: '', ...known[place], ...patch }))

  return (
    <Modal open onClose={onClose} title={t('preview.servers')} description={t('preview.serversHint')}>
      <ul className="kr-servers">
        {/* The last row waits for another one. */}
        {[...servers, { url: '' }].map((server, place) => {
          const url = textOf(server.url)
          const isNew = place === servers.length
          return (
            <li key={place}>
              <DebouncedCommitInput
                inputMode="url"
                aria-label={t('environment.baseUrl')}
                placeholder="https://api.example.com"
                value={url}
                onCommit={(typed) => typed.trim() && typed !== url && set(place, { url: typed.trim() })}
              />
              <DebouncedCommitInput
                aria-label={t('debug.parameterTable.description')}
                placeholder={t('debug.parameterTable.description')}
                disabled={isNew}
                value={textOf(server.description)}
                onCommit={(description) => set(place, { description })}
              />
              <IconButton
                icon={<Trash2 />}
                label={t('database.manager.deleteName', { name: url })}
                disabled={isNew}
                onClick={() => change((known) => known.toSpliced(place, 1))}
              />
            </li>
          )
        })}
      </ul>
    </Modal>
  )
}
