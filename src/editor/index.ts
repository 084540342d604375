export type { CodeEditorProps } from './code-editor-props'
export { operationAt } from './engine/operation-at'
export { LazyCodeEditor } from './lazy-code-editor'
// Put each of these into a `ChunkErrorBoundary` with a `loading` placeholder.
export {
  DiffCodeEditor,
  OpenApiSchemaEditor,
  PatchDiffPane,
  prefetchCodeEditor,
  SpecDiffView,
} from './lazy-views'
export type { TextPlace } from './schema-editor/use-place'
