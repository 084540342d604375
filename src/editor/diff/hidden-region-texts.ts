// The component takes the texts of its folded regions from a global table, by numbers that change with its version.
// hidden-region-texts.test.ts compares them with the installed one.
export const hiddenRegionTexts = {
  141: 'codeEditor.hiddenLines',
  142: 'codeEditor.showAbove',
  143: 'codeEditor.showRegion',
  144: 'codeEditor.showBelow',
  147: 'codeEditor.hiddenLines',
} as const

declare global {
  var _VSCODE_NLS_MESSAGES: (string | undefined)[] | undefined
}

export function translateHiddenRegions(t: (key: string) => string) {
  globalThis._VSCODE_NLS_MESSAGES ??= []
  const messages = globalThis._VSCODE_NLS_MESSAGES
  for (const [number, key] of Object.entries(hiddenRegionTexts)) messages[Number(number)] = t(key)
}
