// The code editor component. Import it from this file only: the script language loads every editing feature later,
// and a feature that arrives after the first editor finds its services missing.
import 'monaco-editor/features/register.all'
import './install-undo-service'

export * from 'monaco-editor/editor'
export { javascriptDefaults } from 'monaco-editor/languages/features/typescript/register'
