import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices'
import { UndoService } from './undo-service'

// Once a language or a theme has been registered, the component takes no service any more, and doesn't say so.
StandaloneServices.initialize({ undoRedoService: new UndoService() })
