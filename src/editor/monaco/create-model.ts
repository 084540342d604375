import { editor, Uri } from './monaco'

let models = 0

export function createModel(text: string, language: string): editor.ITextModel {
  const model = editor.createModel(text, language, Uri.parse(`inmemory://korrindal/${++models}`))
  // Only the model listens to this switch. It would colour the braces inside keys such as /pets/{id}.
  model.updateOptions({
    bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false },
  })
  return model
}
