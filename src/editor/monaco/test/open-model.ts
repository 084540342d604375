import { ModelText } from '../model-text'
import type { editor } from '../monaco'
import { UndoService } from '../undo-service'

/** The code editor component's own models and undo, which need no page. It publishes no types for them. */
// biome-ignore lint/suspicious/noExplicitAny: see above
const part = (path: string): Promise<any> => import(`monaco-editor/${path}`)

const { IUndoRedoService } = await part('platform/undoRedo/common/undoRedo')
const { ILanguageService } = await part('editor/common/languages/language')
const { LanguageService } = await part('editor/common/services/languageService')
const configurations = await part('editor/common/languages/languageConfigurationRegistry')
const { ITreeSitterLibraryService } = await part('editor/common/services/treeSitter/treeSitterLibraryService')
const { ModelService } = await part('editor/common/services/modelService')
const { InstantiationService } = await part('platform/instantiation/common/instantiationService')
const { ServiceCollection } = await part('platform/instantiation/common/serviceCollection')

const settings = { getValue: () => undefined, onDidChangeConfiguration: () => ({ dispose() {} }) }
const undo = new UndoService()
const languages = new LanguageService()
const services = new ServiceCollection(
  [IUndoRedoService, undo],
  [ILanguageService, languages],
  [ITreeSitterLibraryService, { supportsLanguage: () => false }],
  [
    configurations.ILanguageConfigurationService,
    new configurations.LanguageConfigurationService(settings, languages),
  ],
)
const models = new ModelService(settings, { getEOL: () => '\n' }, undo, new InstantiationService(services))

/** The text of an editor that nobody sees. */
export function openModel(text: string, documentId?: string, handOut = (_edited: string) => {}) {
  const model: editor.ITextModel = models.createModel(text, null)
  const told: string[] = []
  const owned = new ModelText(model, text, text, {
    documentId,
    handOut(edited) {
      told.push(edited)
      handOut(edited)
    },
  })
  /** Types at the start of a line. As in an editor, one undo takes back all that is typed in a row. */
  const type = (line: number, content: string) => {
    const range = { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: 1 }
    // The component takes blanks that only begin a line away again with the next edit.
    const edit = { range, text: content, isAutoWhitespaceEdit: true }
    model.pushEditOperations([], [edit], () => null)
  }
  const close = () => {
    owned.dispose()
    model.dispose()
  }
  return { model, type, told, owned, close }
}
