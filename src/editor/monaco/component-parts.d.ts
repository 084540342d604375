// Parts of the code editor component for which it publishes no types.
declare module 'monaco-editor/editor/common/model/pieceTreeTextBuffer/pieceTreeTextBufferBuilder' {
  export class PieceTreeTextBufferBuilder {
    acceptChunk(chunk: string): void
    finish(): unknown
  }
}
declare module 'monaco-editor/platform/contextkey/common/contextkey'
declare module 'monaco-editor/editor/common/core/textChange' {
  export class TextChange {
    readonly newPosition: number
    constructor(oldPosition: number, oldText: string, newPosition: number, newText: string)
    writeSize(): number
  }
}
declare module 'monaco-editor/editor/common/model/editStack' {
  export class SingleModelEditStackElement<Model> {
    readonly model: Model
    constructor(label: string, code: string, model: Model, cursor: null)
  }
}
