/*
 * Opens the documentation editor on an operation built from a debug session and saves the result
 * in two places. The members that were changed go over the operation as written in the document
 * and out through `onSave`. If the session has edits of its own, the new texts are then put into
 * it as well, because it would not take them over from the document.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isRecord } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { sameValue } from '../../openapi/text/same-value'
import ProtocolDocumentationEditor from '../../reference/docs-tool/protocol-documentation-editor'
import { documentOperation } from '../../request/model/operation-request'
import type { ProtocolConfig } from '../../request/model/sending/request-state'
import { protocolsWithoutCredentials } from '../../request/model/without-credentials'
import type { DebugSession } from '../session/debug-session'
import { isDraftDirty } from '../session/session-registry'
import type { UpdateSpecDialogProps } from './update-spec-dialog'
import { writtenOperation } from './written-operation'

interface SessionDocumentationProps extends Omit<UpdateSpecDialogProps, 'session'> {
  session: DebugSession
}

/** Edits what an open request says about itself, and writes it into the document. */
export default function SessionDocumentation(props: SessionDocumentationProps) {
  const { session, source, onSave, onClose } = props
  const { t } = useTranslation()
  // React calls the function once, on the first render. The snapshot stays the same while the
  // editor is open, and `save` measures both kinds of change against it.
  const [operation] = useState(session.buildOperation)

  async function save(edited: Operation) {
    // An edit must not undo another one.
    if (JSON.stringify(session.buildOperation()) !== JSON.stringify(operation)) {
      // Thrown before anything is stored, when the request no longer builds the same operation as
      // on opening.
      throw new Error(t('protocolDocs.changed'))
    }
    // What was not touched here stays as the document has it, whatever was tried in the request.
    const changed = Object.entries(edited).filter(([name, value]) => !sameValue(value, operation[name]))
    // The base is the written operation, not the snapshot. If only the summary was edited here, a
    // message tried out in the request does not get into the document.
    const { doc, op } = writtenOperation(source, session.parsed)
    const described = { ...op, ...Object.fromEntries(changed) }
    const stored = documentOperation(doc, source, protocolsWithoutCredentials(described))
    // When storing fails, the session is left alone, so it cannot run ahead of the document.
    if (!(await onSave(stored))) return false
    // A request without edits follows its document by itself.
    if (!isDraftDirty(session.key)) return true
    const config = edited[`x-${session.protocol}`]
    // A missing or malformed member becomes an empty configuration.
    const protocolConfig = (isRecord(config) ? config : {}) as ProtocolConfig
    // Takes the values from `edited`, not from `stored`, so the request keeps what was tried in
    // it. The message groups are replaced only if the configuration has a list of messages.
    session.store.setState({
      protocolConfig,
      summary: edited.summary ?? '',
      ...(Array.isArray(protocolConfig.messages) && { messageGroups: protocolConfig.messages }),
    })
    const { endpoint } = protocolConfig
    // The URL follows only an endpoint that was edited here: going from `/a` to `/b` sets `/b`,
    // while an unchanged `/a` leaves the URL of the request as it is.
    const before = operation[`x-${session.protocol}`]
    if (typeof endpoint === 'string' && isRecord(before) && before.endpoint !== endpoint) {
      session.store.getState().setUrl(endpoint)
    }
    return true
  }
  return (
    <ProtocolDocumentationEditor operation={operation} name={session.key} onSave={save} onClose={onClose} />
  )
}
