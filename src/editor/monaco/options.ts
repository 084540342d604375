import type { editor } from './monaco'

export interface TextEditorOptions extends editor.IEditorOptions, editor.IGlobalEditorOptions {
  /** Models listen to this spelling only. */
  'bracketPairColorization.enabled'?: boolean
}

/** What all editors of the application share. */
export const commonOptions: TextEditorOptions = {
  // It would colour the braces inside keys such as /pets/{id}.
  'bracketPairColorization.enabled': false,
  fontFamily: 'var(--font-family-mono)',
  fontSize: 13,
  lineHeight: 20,
  cursorBlinking: 'blink',
  editContext: false,
  overviewRulerBorder: false,
  overviewRulerLanes: 0,
  hideCursorInOverviewRuler: true,
  renderWhitespace: 'selection',
  // Colours for long texts, too: ours need only one line at a time.
  largeFileOptimizations: false,
  scrollBeyondLastLine: false,
  padding: { top: 8, bottom: 8 },
  scrollbar: {
    alwaysConsumeMouseWheel: false,
    horizontalScrollbarSize: 10,
    useShadows: false,
    verticalScrollbarSize: 10,
  },
  tabSize: 2,
  wordWrap: 'on',
  // Asks whether to remove them; they may stand in any JSON text.
  unusualLineTerminators: 'off',
  // Each of these would read or send the whole text again after an edit.
  codeLens: false,
  colorDecorators: false,
  links: false,
  minimap: { enabled: false, showMarkSectionHeaders: false, showRegionSectionHeaders: false },
  occurrencesHighlight: 'off',
  unicodeHighlight: { ambiguousCharacters: false, invisibleCharacters: false, nonBasicASCII: false },
  wordBasedSuggestions: 'off',
}

/** Laid over the others for long texts: what costs time on every key or resize, and shows little there. */
export const largeTextOptions: TextEditorOptions = {
  folding: false,
  guides: { indentation: false },
  matchBrackets: 'never',
  selectionHighlight: false,
  stickyScroll: { enabled: false },
  wordWrap: 'off',
}
