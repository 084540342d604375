import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import ScriptWorker from 'monaco-editor/languages/features/typescript/ts.worker?worker'

// JSON and YAML have an engine of their own; the component's workers compare texts and know scripts.
self.MonacoEnvironment = {
  getWorker: (_, label) => (label === 'javascript' ? new ScriptWorker() : new EditorWorker()),
}

// When it gives something up, it rejects promises that it doesn't wait for itself.
addEventListener('unhandledrejection', (event) => {
  if (event.reason instanceof Error && event.reason.name === 'Canceled') event.preventDefault()
})
