import { useCallback, useEffect, useRef, useState } from 'react'
import { currentOperation } from '../../documents/active-document/current-operation'
import { useDocumentProblems } from '../../documents/active-document/document-problems'
import { openReferredFile } from '../../documents/active-document/open-referred-file'
import { type CodeEditorProps, operationAt, type TextPlace } from '../../editor'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { findOperation, operationKeys } from '../../openapi/reading/operations'
import { textFields } from '../../ui-kit/text-fields'
import type { SpecPreview } from './use-spec-preview'

type SourceEditor = Parameters<NonNullable<CodeEditorProps['onMount']>>[0]

function operationAtCursor(editor: SourceEditor | null): EndpointLocation | undefined {
  const model = editor?.getModel()
  const line = editor?.getPosition()?.lineNumber
  return model && line ? operationAt(model, line) : undefined
}

/** What the text was led to last: another conversation beside it leaves its reader there. */
let led: TextPlace | undefined

/** Goes from the documentation to the text and back, and leads to the operation that the user had before them. */
export function useViewChange(preview: SpecPreview, spec: OpenApiDocument | null) {
  const editor = useRef<SourceEditor>(null)
  const [place, setPlace] = useState<TextPlace>()
  /** What Design showed as the user came from elsewhere in the text: there is nothing to follow on the way back. */
  const bypassed = useRef<EndpointLocation>(undefined)
  /** Design was left at its introduction, which belongs to no operation. */
  const wasAtTop = useRef(false)
  const { shownOp, viewMode } = preview
  /** Who asks for the text is about to write, whenever its editor comes. */
  const wantsKeys = useRef(false)
  const takeKeys = () => {
    if (!editor.current || !wantsKeys.current) return
    wantsKeys.current = false
    if (!document.activeElement?.matches(textFields)) editor.current.focus()
  }
  const editorRef = useCallback((mounted: SourceEditor | null) => {
    editor.current = mounted
    takeKeys()
  }, [])

  const { asked, problems } = useDocumentProblems((state) => state)
  useEffect(() => {
    if (!asked || asked === led) return
    led = asked
    const written = currentOperation()
    const isOther = written && !isSameOperation(preview.stage.getState().shownOp, written)
    preview.stage.setState({ isOpen: true, ...(isOther && { shownOp: written, scrolledOp: written }) })
    wantsKeys.current = true
    setPlace(asked)
  }, [asked])
  useEffect(takeKeys, [viewMode, asked])

  const showDesign = () => {
    const written = operationAtCursor(editor.current)
    preview.setViewMode('visual')
    if (!written) bypassed.current = shownOp
    else if (wasAtTop.current || !isSameOperation(shownOp, written)) preview.stage.openOperation(written)
  }
  const showText = () => {
    const written = operationAtCursor(editor.current)
    wasAtTop.current = preview.isAtTop()
    // The arrow keys lead through the views, and stay there.
    wantsKeys.current = !document.activeElement?.matches('[role="radio"]:focus-visible')
    preview.setViewMode('yaml')
    if (!shownOp || shownOp === bypassed.current) return
    if (wasAtTop.current) return setPlace(['info'])
    const found = findOperation(spec, shownOp)
    if (found && !isSameOperation(written, shownOp)) setPlace(operationKeys(spec, found))
  }
  /** `source` is for the editor of the text: where it has to lead. */
  return { showDesign, showText, source: { editorRef, place, problems, onOpenFile: openReferredFile } }
}
