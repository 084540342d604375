import type { EditorDiagnostic } from '../engine/diagnostics/diagnostic'
import { type IDisposable, languages, Range } from '../monaco/monaco'
import type { EditorSession } from './editor-session'

/** Offers the findings' fixes at their place in the text, too: in the hover, and on the quick-fix key. */
export function addQuickFixes({ instance }: EditorSession, findings: EditorDiagnostic[]): IDisposable {
  const own = instance.getModel()!
  const versionId = own.getVersionId()
  return languages.registerCodeActionProvider(own.getLanguageId(), {
    provideCodeActions(model, range) {
      if (model !== own || model.getVersionId() !== versionId) return
      const actions = findings.flatMap(({ message, fix, edits, ...place }) => {
        const where = new Range(place.line, place.column, place.endLine, place.endColumn)
        if (!edits || !Range.areIntersectingOrTouching(where, range)) return []
        return {
          title: fix ?? message,
          kind: 'quickfix',
          isPreferred: true,
          edit: {
            edits: edits.map(({ offset, length, content }) => ({
              resource: model.uri,
              versionId,
              textEdit: {
                range: Range.fromPositions(model.getPositionAt(offset), model.getPositionAt(offset + length)),
                text: content,
              },
            })),
          },
        }
      })
      return { actions, dispose() {} }
    },
  })
}
