/*
 * Keeps the first syntax error of the active document for whoever shows it. Each report of the
 * active spec runs follow: a text that is not broken clears the fault at once, while a broken one
 * is sent to the editor engine, whose answer is stored when it comes.
 */
import { create } from 'zustand'
import { openEditorEngine } from '../../editor/editor-engine'
import type { Position } from '../../editor/engine/text-range'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { useDocumentStore } from '../use-document-store'
import { activeDocument } from '../workspace-document'
import { type ActiveSpec, getActiveSpec, onActiveSpec } from './active-spec'

/** Where the text of the document on the screen stops making sense, and why. */
export interface TextFault extends Position {
  message: string
}

const store = create<{ fault: TextFault | undefined }>()(() => ({ fault: undefined }))
export const useTextFault = createFrozenSelector(store)
export const textFault = () => store.getState().fault

const engine = openEditorEngine()

async function follow({ documentId, isBroken }: ActiveSpec) {
  if (!isBroken) {
    if (store.getState().fault) store.setState({ fault: undefined })
    return
  }
  const text = activeDocument(useDocumentStore.getState())?.value ?? ''
  const found = await engine.ask('analyse', { text, mode: 'yaml', check: 'syntax' }).catch(() => undefined)
  // The user may have mended the text or changed to another document during the wait, so the state
  // is read anew and a late answer for it is dropped.
  const now = getActiveSpec()
  if (!found || !now.isBroken || now.documentId !== documentId) return
  store.setState({ fault: found.diagnostics.find(({ severity }) => severity === 'error') })
}
onActiveSpec((spec) => void follow(spec))
void follow(getActiveSpec())
