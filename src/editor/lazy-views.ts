import type { ComponentType } from 'react'
import { lazyView } from '../ui-kit/lazy-view'
import { loadEditorTexts } from './editor-texts'

/** In parts: the component is so large that the page would stand still while it starts as a whole. */
async function loadComponent() {
  await loadEditorTexts()
  // It makes an error as it starts. For its place the browser reads the file around it again, so that one is small.
  await import('monaco-editor/platform/contextkey/common/contextkey')
  await import('monaco-editor/editor')
  await import('./monaco/monaco')
}

// The code editor component is the largest part of the page, so each view that holds one loads on first use.
const withEditor = <Props extends object>(load: () => Promise<ComponentType<Props>>) =>
  lazyView(async () => {
    await loadComponent()
    return { default: await load() }
  })

async function loadCodeEditor() {
  await loadComponent()
  return import('./code-editor')
}
export const CodeEditor = withEditor(async () => (await loadCodeEditor()).CodeEditor)

/** Loads the editor's code in a quiet moment, for a screen that is about to need it. */
export const prefetchCodeEditor = () => requestIdleCallback(() => void loadCodeEditor().catch(() => {}))

export const OpenApiSchemaEditor = withEditor(
  async () => (await import('./openapi-source/openapi-schema-editor')).OpenApiSchemaEditor,
)
export const DiffCodeEditor = withEditor(async () => (await import('./diff/diff-code-editor')).DiffCodeEditor)
export const SpecDiffView = withEditor(async () => (await import('./diff/spec-diff-view')).SpecDiffView)
export const PatchDiffPane = withEditor(async () => (await import('./diff/patch-diff-pane')).PatchDiffPane)
