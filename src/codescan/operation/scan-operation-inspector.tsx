/*
 * Shows one operation as documentation and swaps that for the editor while `isEditing` is set. The
 * saved operation is looked up in `document` on every render, so an edit shows in the preview only
 * once the parent passes a document that has it. The preview gets a document cut down to this
 * operation, while the editor gets the whole one for its references.
 */
import { type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { ownMember } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { getOperation } from '../../openapi/path-item'
import { onlyOperation } from '../../reference/definition/definition-document'
import { OperationDocumentation } from '../../reference/definition/operation-documentation'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { PencilLine } from '../../ui-kit/icons'
import { OperationEditor } from './operation-editor'
import './operation-inspector.css'

export interface ScanOperationInspectorProps {
  document: OpenApiDocument
  path: string
  method: string
  /** Fails with what is to be said beside the edits, which then stay. */
  onSave: (edited: Operation) => Promise<void>
  /**
   * Handed straight to the editor, so it is called only while one is open or closing.
   */
  onDirtyChange: (isDirty: boolean) => void
  /**
   * Hears `true` when editing starts and `false` when it ends, also when the inspector is
   * unmounted in between.
   */
  onEditingChange?: (isEditing: boolean) => void
  /** Stands above the documentation. */
  notice?: ReactNode
  /**
   * Blocks only the start of editing; an editor that is already open stays usable.
   */
  disabled?: boolean
}

/** One operation as its readers will see it, and the way to complete it by hand. */
export function ScanOperationInspector(props: ScanOperationInspectorProps) {
  const { document, path, method, notice, disabled = false } = props
  const { t } = useTranslation()
  const [isEditing, setIsEditing] = useState(false)
  // An operation that is not found is edited as an empty one. That is a new object on each render,
  // so the editor's comparison by text, not by identity, is what keeps it from counting as
  // changed.
  const saved = getOperation(ownMember(document.paths, path), method) ?? {}
  // Cut anew only when the document or the operation changes, not when editing is switched on or
  // off.
  const shown = useMemo(
    () => documentPart(onlyOperation(document, { path, method }), [path]),
    [document, path, method],
  )
  const report = useEffectEvent((isOn: boolean) => props.onEditingChange?.(isOn))
  // The cleanup covers both ways out, closing the editor and unmounting. Returning early while not
  // editing avoids a `false` on the first render that no `true` came before.
  useEffect(() => {
    if (!isEditing) return
    report(true)
    return () => report(false)
  }, [isEditing])

  return (
    <section className="kr-scan-operation">
      <header>
        <RequestMark protocol="http" method={method} />
        <code title={path}>{path}</code>
        {!isEditing && (
          <Button
            size="xs"
            leadingIcon={<PencilLine />}
            disabled={disabled}
            onClick={() => setIsEditing(true)}
          >
            {t('scanFlow.manualEdit')}
          </Button>
        )}
      </header>
      {isEditing ? (
        <OperationEditor
          document={document}
          name={`${method} ${path}`}
          saved={saved}
          onSave={props.onSave}
          onDirtyChange={props.onDirtyChange}
          onClose={() => setIsEditing(false)}
        />
      ) : (
        <div className="kr-scan-operation-preview">
          {notice}
          <OperationDocumentation document={shown} path={path} method={method} />
        </div>
      )}
    </section>
  )
}
