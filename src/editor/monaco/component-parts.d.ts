// Parts of the code editor component for which it publishes no types.
declare module 'monaco-editor/editor/common/model/pieceTreeTextBuffer/pieceTreeTextBufferBuilder' {
  export class PieceTreeTextBufferBuilder {
    acceptChunk(chunk: string): void
    finish(): unknown
  }
}
declare module 'monaco-editor/platform/contextkey/common/contextkey'
