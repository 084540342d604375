import * as folders from '../../openapi/edit/folders'
import { tryToChange } from './edit-document'

/** What a drag in the navigator asks for. */
export type NavigatorMove =
  ({ kind: 'operation' } & folders.OperationDrag) | ({ kind: 'folder' } & folders.FolderDrag)

/** The navigator's edits of a document. Each answers false when the document stays as it is because of a failure. */
export const folderActions = (documentId: string) => ({
  create: (name: string, parent: string | null) =>
    tryToChange(documentId, 'create folder', (document) => folders.createFolder(document, { name, parent })),
  rename: (from: string, to: string) =>
    tryToChange(documentId, 'rename folder', (document) => folders.renameFolder(document, from, to)),
  remove: (name: string) =>
    tryToChange(documentId, 'delete folder', (document) => folders.deleteFolder(document, name)),
  move: (move: NavigatorMove) =>
    tryToChange(documentId, `drag ${move.kind}`, (document) =>
      move.kind === 'operation' ? folders.dragOperation(document, move) : folders.dragFolder(document, move),
    ),
})

export type FolderActions = ReturnType<typeof folderActions>
