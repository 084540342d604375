import { type ComponentType, lazy } from 'react'
import { loadEditorTexts } from './editor-texts'

// The code editor component is the largest part of the page, so each view that holds one loads on first use.
const withEditor = <Props>(load: () => Promise<ComponentType<Props>>) =>
  lazy(async () => {
    await loadEditorTexts()
    return { default: await load() }
  })

const loadCodeEditor = () => import('./code-editor')
export const CodeEditor = withEditor(async () => (await loadCodeEditor()).CodeEditor)

/** Loads the editor's code in a quiet moment, for a screen that is about to need it. */
export const prefetchCodeEditor = () => requestIdleCallback(() => void loadCodeEditor().catch(() => {}))

export const OpenApiSchemaEditor = withEditor(
  async () => (await import('./openapi-source/openapi-schema-editor')).OpenApiSchemaEditor,
)
export const DiffCodeEditor = withEditor(async () => (await import('./diff/diff-code-editor')).DiffCodeEditor)
export const SpecDiffView = withEditor(async () => (await import('./diff/spec-diff-view')).SpecDiffView)
export const PatchDiffPane = withEditor(async () => (await import('./diff/patch-diff-pane')).PatchDiffPane)
