/*
 * Turns findings that carry edits into code actions of the editor's language. The provider answers
 * for one model at the version it had on registration, because the edits count offsets in exactly
 * that text; after a change it has to be registered again with new findings.
 */
import type { EditorDiagnostic } from '../engine/diagnostics/diagnostic'
import { type IDisposable, languages, Range } from '../monaco/monaco'
import { editorRange } from './editor-range'
import type { EditorSession } from './use-editor-session'

/** Offers the findings' fixes at their place in the text, too: in the hover, and on the quick-fix key. */
export function addQuickFixes({ instance }: EditorSession, findings: EditorDiagnostic[]): IDisposable {
  const own = instance.getModel()!
  const versionId = own.getVersionId()
  return languages.registerCodeActionProvider(own.getLanguageId(), {
    provideCodeActions(model, range) {
      if (model !== own || model.getVersionId() !== versionId) return
      const actions = findings.flatMap(({ message, fix, edits, ...place }) => {
        // Touching counts, so a cursor right at the edge of a finding still gets its fix.
        if (!edits || !Range.areIntersectingOrTouching(editorRange(place), range)) return []
        // An edit at offset 10 with length 3 replaces offsets 10 to 13; length 0 inserts.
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
