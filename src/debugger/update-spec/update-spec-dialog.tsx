/*
 * Lets a user choose which parts of a tried request go into the document's operation and shows the
 * difference before anything is saved. The choices are local state, from which memos derive in
 * turn the new operation, the part of the document that it concerns and that part with the change
 * applied. The last two feed the preview, and a failure on the way becomes a problem that blocks
 * saving. Saving hands the operation to onSave and, only on success, remembers the variable names
 * given to secrets, stores a dirty draft again and closes.
 */
import { type FormEvent, useDeferredValue, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { documentPath } from '../../documents/document-location'
import { useNamedSecrets } from '../../documents/variables/named-secrets'
import type { Operation } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import type { NamedBodies } from '../../openapi/edit/named-bodies'
import { HTTP_METHODS } from '../../openapi/method'
import { type EndpointLocation, moveOperation } from '../../openapi/move-operation'
import { replaceOperation } from '../../openapi/replace-operation'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { sameValue } from '../../openapi/text/same-value'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { WordKeeperContext } from '../../reference/definition/open-text'
import { SpecDefinitionPreview } from '../../reference/definition/spec-definition-preview'
import { isFormType } from '../../request/model/form-rows'
import type { NamedSecrets } from '../../request/model/operation-for-others'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Modal } from '../../ui-kit/modal'
import { NativeSelect } from '../../ui-kit/native-select'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { Bodies } from './bodies'
import '../add-request/add-to-spec-modal.css'
import { useKeptWords } from '../add-request/use-kept-words'
import type { DebugSession } from '../session/debug-session'
import { isDraftDirty } from '../session/session-registry'
import { editedSettings, withSettings } from './sent-settings'
import { inexactNumber, updatedOperation } from './updated-operation'
import { writtenOperation } from './written-operation'

export interface UpdateSpecDialogProps {
  /** Nobody has tried the operation: it is edited for its own sake. */
  isEdited?: boolean
  session: DebugSession
  /** Where the operation stands. */
  source: EndpointLocation
  /** False when it was not saved; fails with a message for the user. */
  onSave: (operation: Operation, to?: EndpointLocation) => Promise<boolean>
  onClose: () => void
}

/** Brings into the document what was learned from trying an operation: only what the user picks. */
export default function UpdateSpecDialog(props: UpdateSpecDialogProps) {
  // The dialog proper is mounted only once the secrets are there, so its hooks and the first
  // operation it builds can count on them. Until then nothing is shown.
  const secrets = useNamedSecrets(props.session.documentId)
  return secrets && <Dialog {...props} secrets={secrets} />
}

interface DialogProps extends UpdateSpecDialogProps {
  secrets: NamedSecrets
}

function Dialog({ isEdited = false, session, source, secrets, onSave, onClose }: DialogProps) {
  const { t } = useTranslation()
  // The submit button stands in the modal's footer, outside the form element, and is tied to it by
  // this id.
  const form = useId()
  // Used only as a dependency of the next memo: when the active document changes, the operation is
  // read again, although writtenOperation does not take the document as an argument.
  const document = useActiveSpec((spec) => spec.document)
  // The document may change while this is open: schemas are designed from here.
  const { doc, op } = useMemo(() => writtenOperation(source, session.parsed), [document, session.parsed])
  const edited = useMemo(() => session.buildOperation(), [session.parsed])
  const { keeper, isTaken, remember } = useKeptWords(session.documentId, op)
  const request = edited[debugRequestKey] as SavedDebugRequest
  // Undefined means that nothing was typed yet, and the summary of the tried operation is shown.
  // An emptied field is '' and stays so, which makes updatedOperation leave the summary out.
  const [typedSummary, setSummary] = useState<string>()
  const summary = typedSummary ?? edited.summary ?? ''
  const [path, setPath] = useState(source.path)
  // Starts from the method that was tried, not the documented one, so a GET tried as POST opens as
  // a move. The list of choices begins with the current method, which keeps one outside
  // HTTP_METHODS selectable.
  const [chosenMethod, setMethod] = useState<string>()
  const method = chosenMethod ?? request.method
  const [parameters, setParameters] = useState(false)
  const isHttp = session.protocol === 'http' || session.protocol === 'sse'
  // Other protocols have a place for what is sent, which loses its secrets on the way there.
  const [isSentTold, setSentTold] = useState(!isHttp)
  // One checkbox serves two purposes: for HTTP and SSE it adds the body as an example, for other
  // protocols it adds their settings, and bodyExample stays false there.
  const bodyExample = isHttp && isSentTold
  const [bodies, setBodies] = useState<NamedBodies>({})
  const [isSaving, setIsSaving] = useState(false)
  const [saveError, setSaveError] = useState('')

  const isMoved = path !== source.path || method !== source.method.toUpperCase()
  // Version 2.0 has its bodies elsewhere.
  const named = doc.components?.schemas
  // A document without named schemas, or with something else in their place, gives an empty list.
  const schemas = isRecord(named) ? memberNames(named) : []
  const takesNamed = session.protocol === 'http' && doc.swagger === undefined
  // Computed once, when the dialog mounts, and reused by each rebuild of the operation below.
  const [settings] = useState(() => editedSettings(session, source))
  const { operation, given } = useMemo(() => {
    // A fresh map for each build, filled by the writer. It is returned beside its operation, so
    // that names from abandoned builds never reach remember.
    const given = new Map<string, string>()
    const choice = { summary, parameters, bodyExample, ...bodies }
    // Known secret values are passed along so that they are also taken out of an example where no
    // member name gives them away.
    const updated = updatedOperation({ doc, op }, source, request, choice, secrets.keys())
    // The settings step is for other protocols with the box ticked. An undefined operation, from a
    // body that can't be an example, is passed on and turned into a problem further down.
    if (!updated || !isSentTold || isHttp) return { operation: updated, given }
    const writer = { secrets, kept: keeper.kept, file: documentPath(session.documentId), isTaken, given }
    return { operation: withSettings(updated, `x-${session.protocol}`, settings, writer), given }
  }, [doc, op, edited, summary, parameters, isSentTold, bodies, keeper])
  // Covers the old path and the new one, because a move changes both places. Editing the path
  // therefore recomputes it.
  const part = useMemo(
    () => documentPart(doc, [source.path, path], operation),
    [doc, source.path, path, operation],
  )
  // The saved debug request is stripped from the old operation too, as updatedOperation never
  // returns it; otherwise an untouched dialog would count as changed.
  const isChanged = isMoved || !sameValue(operation, stripDebugRequest(op), false)
  /** The operation that the user's changes are meant for: as it was when the first of them was made. */
  const [meant, setMeant] = useState(op)
  // Setting state while rendering makes React render again at once, and the condition is false by
  // then, so it can't loop. While nothing is changed, meant follows the document; from the first
  // change on it stands still for save to compare.
  if (!isChanged && meant !== op) setMeant(op)
  // With a problem, changed falls back to the untouched part, so the preview shows no difference
  // instead of a half-made one.
  const { changed = part, problem = '' } = useMemo(() => {
    if (!operation) return { problem: t('debug.schemaEditor.validJson') }
    // Form bodies are exempt because their values are text. In other bodies 9007199254740993 would
    // be written as 9007199254740992, so the user is told the number and can't save.
    const number = bodyExample && !isFormType(request.bodyType) && inexactNumber(request.body)
    if (number) return { problem: t('debug.inexactExample', { number }) }
    try {
      const changed = isMoved
        ? moveOperation(part, source, { path, method }, operation)
        : replaceOperation(part, source, operation)
      return { changed }
    } catch (error) {
      return { problem: errorText(error) }
    }
  }, [part, operation, path, method])
  // With a problem the preview holds the unchanged part, where the operation still stands at its
  // source and not at the typed place.
  const place = problem ? source : { path, method }
  // Typing goes first.
  const preview = useDeferredValue(
    useMemo(
      () => ({ json: JSON.stringify(changed), originalJson: JSON.stringify(part), ...place }),
      [changed, part],
    ),
  )
  const canSave = isChanged && !problem && !isSaving

  async function save(event: FormEvent) {
    event.preventDefault()
    // An undefined operation already counts as a problem, so the second test only narrows the type
    // for the calls below.
    if (!canSave || !operation) return
    // An edit must not undo another one before its user has seen that.
    if (!sameValue(op, meant)) {
      // Takes the newer operation as the one now seen, so the first attempt stops with a message
      // and a second one goes through, unless the document has changed yet again.
      setMeant(op)
      return setSaveError(t('debug.changedMeanwhile'))
    }
    setIsSaving(true)
    setSaveError('')
    try {
      // Where an operation stays in its place, only its own lines are touched.
      if (await onSave(operation, isMoved ? { path, method } : undefined)) {
        // Names are remembered only after the document has them; a failed save leaves none behind.
        remember(given)
        // A request without edits follows its document by itself.
        if (isDraftDirty(session.key)) {
          // The new title is set before saveDebug so that the stored draft has it. Without a
          // summary the operationId serves as title, or an empty text.
          session.store.setState({ summary: summary || (op.operationId ?? '') })
          session.saveDebug()
        }
        return onClose()
      }
      // Two ways to fail: false gives this general message, while a thrown error shows its own.
      setSaveError(t('addToSpec.saveFailed'))
    } catch (error) {
      setSaveError(errorText(error))
    }
    // Reached only after a failure, since success returns above. The form becomes usable again
    // with the user's choices intact.
    setIsSaving(false)
  }

  const title = t(isEdited ? 'docsViewer.editOperation' : 'debug.updateSpecTitle')
  // The message of a failed save goes before a problem of the current input.
  const error = saveError || problem
  return (
    <Modal
      open
      size="lg"
      scroll={false}
      title={title}
      description={isEdited ? undefined : t('debug.saveScopeHint')}
      closeOnInteractOutside={false}
      closeOnEscape={!isSaving}
      hideClose={isSaving}
      onClose={() => !isSaving && onClose()}
      footer={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <HandInButton type="submit" form={form} variant="primary" disabled={!canSave}>
            {isSaving ? t('addToSpec.saving') : isEdited ? t('common.save') : title}
          </HandInButton>
        </>
      }
    >
      <div className="kr-add-request">
        <Form name="operation" id={form} onSubmit={(event) => void save(event)}>
          <fieldset disabled={isSaving}>
            <label>
              {t('addToSpec.titleLabel')}
              <TextInput value={summary} onChange={({ target }) => setSummary(target.value)} />
            </label>
            <div className="kr-add-request-place">
              <label>
                {t('addToSpec.method')}
                <NativeSelect fluid value={method} onChange={({ target }) => setMethod(target.value)}>
                  {[...new Set([method, ...HTTP_METHODS])].map((name) => (
                    <option key={name}>{name}</option>
                  ))}
                </NativeSelect>
              </label>
              <label>
                {t('addToSpec.path')}
                <TextInput
                  className="kr-add-request-path"
                  value={path}
                  onChange={({ target }) => {
                    setPath(target.value)
                    // A failed save may have been about the old path, and its message would also
                    // hide a problem with the new one.
                    setSaveError('')
                  }}
                />
              </label>
            </div>
            {isMoved && (
              <p>
                <bdi dir="ltr">
                  {source.method.toUpperCase()} {source.path} <span aria-hidden="true">→</span> {method}{' '}
                  {path}
                </bdi>
              </p>
            )}
            {takesNamed && (
              <Bodies
                document={doc}
                operation={op}
                method={method}
                schemas={schemas}
                value={bodies}
                onChange={setBodies}
              />
            )}
            <label className="kr-add-request-consent">
              <Checkbox checked={parameters} onChange={({ target }) => setParameters(target.checked)} />
              {t('debug.syncParameters')}
            </label>
            <label className="kr-add-request-consent">
              <Checkbox checked={isSentTold} onChange={({ target }) => setSentTold(target.checked)} />
              {t(isHttp ? 'debug.syncBodyExample' : 'debug.syncMessage')}
            </label>
            {changed.openapi !== doc.openapi && (
              <Notice variant="warning">
                <bdi dir="ltr">
                  OpenAPI {doc.openapi} → OpenAPI {changed.openapi}
                </bdi>
              </Notice>
            )}
            {error && <Notice variant="danger">{error}</Notice>}
          </fieldset>
        </Form>
        <WordKeeperContext value={isSentTold ? keeper : undefined}>
          <SpecDefinitionPreview
            {...preview}
            originalPlace={source}
            status={isChanged ? undefined : t('changes.noChanges')}
          />
        </WordKeeperContext>
      </div>
    </Modal>
  )
}
