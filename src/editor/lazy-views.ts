import { type ComponentType, lazy } from 'react'
import { loadEditorTexts } from './editor-texts'

// The code editor component is the largest part of the page, so each view that holds one loads on first use.
const withEditor = <Props>(load: () => Promise<{ default: ComponentType<Props> }>) =>
  lazy(async () => {
    await loadEditorTexts()
    return load()
  })

export const CodeEditor = withEditor(() => import('./code-editor'))
export const OpenApiSchemaEditor = withEditor(() => import('./openapi-source/openapi-schema-editor'))
export const DiffCodeEditor = withEditor(() => import('./diff/diff-code-editor'))
export const SpecDiffView = withEditor(() => import('./diff/spec-diff-view'))
export const PatchDiffPane = withEditor(() => import('./diff/patch-diff-pane'))
