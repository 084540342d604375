// Parts of the code editor component for which it publishes no types.
declare module 'monaco-editor/editor/common/model/pieceTreeTextBuffer/pieceTreeTextBufferBuilder' {
  export class PieceTreeTextBufferBuilder {
    acceptChunk(chunk: string): void
    finish(): unknown
  }
}
/**
 * Has no body, so its exports are of type any; it is imported just to run.
 */
declare module 'monaco-editor/platform/contextkey/common/contextkey'
declare module 'monaco-editor/platform/undoRedo/common/undoRedoService' {
  export class UndoRedoService {
    pushElement(element: unknown, ...more: unknown[]): void
    getLastElement(resource: unknown): unknown
    removeElements(resource: unknown): void
    canUndo(resource: unknown): boolean
    canRedo(resource: unknown): boolean
    /**
     * May end at once or with a promise, so a caller has to allow for both.
     */
    undo(resource: unknown): Promise<void> | void
    redo(resource: unknown): Promise<void> | void
  }
}
declare module 'monaco-editor/editor/standalone/browser/standaloneServices' {
  // Keyed by service name, such as undoRedoService; what a service can do is not checked here.
  export const StandaloneServices: { initialize(services: Record<string, unknown>): void }
}
