/*
 * Shows one server of the open document with its address in a read-only field, and below it the
 * variables that belong to that document. Nothing here writes to the server row it is given; the
 * header offers the document's own servers control for changes.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { ServerRow } from '../../request/model/server-rows'
import { TextInput } from '../../ui-kit/text-input'
import { DocumentServers } from '../servers/document-servers'
import { DocumentVariables } from './document-variables'

/** A server of the open document, which is changed there and not here. */
export function DocumentServerDetail({ server: { name, url } }: { server: ServerRow }) {
  const { t } = useTranslation()
  // Ties the label to its field, so that the address can be found by its label.
  const urlId = useId()
  return (
    <div className="kr-environment-detail">
      <header>
        <div>
          <h3>
            {name} <span className="kr-environment-badge">{t('environment.readOnly')}</span>
          </h3>
          <p>{t('environment.docServerHint')}</p>
        </div>
        <DocumentServers />
      </header>
      <div className="kr-environment-fields">
        <label htmlFor={urlId}>{t('environment.baseUrl')}</label>
        <TextInput id={urlId} value={url} readOnly />
        <p>{t('environment.docHint')}</p>
      </div>
      <DocumentVariables />
    </div>
  )
}
