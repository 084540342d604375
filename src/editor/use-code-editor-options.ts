import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { CodeEditorProps } from './code-editor-props'
import { commonOptions, type TextEditorOptions } from './monaco/options'

/** What both faces of the code editor make of its properties. */
export function useCodeEditorOptions({
  mode,
  ariaLabel,
  contextMenu = true,
  fontSize = 13,
  lineNumbers = true,
  readOnly = false,
}: CodeEditorProps): TextEditorOptions {
  const { t } = useTranslation()
  const name = ariaLabel ?? t('codeEditor.codeEditor')
  return useMemo(
    () => ({
      ...commonOptions,
      ariaLabel: name,
      contextmenu: contextMenu,
      fontSize,
      readOnly,
      domReadOnly: readOnly,
      folding: false,
      stickyScroll: { enabled: false },
      renderValidationDecorations: 'on',
      glyphMargin: false,
      renderLineHighlight: readOnly ? 'none' : 'line',
      lineNumbers: lineNumbers ? 'on' : 'off',
      lineDecorationsWidth: lineNumbers ? 10 : 8,
      lineNumbersMinChars: lineNumbers ? 4 : 0,
      // In plain text a quote or a brace is a sign like any other.
      ...(mode === 'text' && {
        autoSurround: 'never',
        autoClosingBrackets: 'never',
        autoClosingQuotes: 'never',
      }),
    }),
    [mode, name, contextMenu, fontSize, lineNumbers, readOnly],
  )
}
