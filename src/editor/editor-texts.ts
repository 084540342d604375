import { i18n } from '../locales/i18n'

/** The code editor component's own texts, in the languages that its makers translate. */
const tables: Record<string, () => Promise<unknown>> = {
  'de-DE': () => import('monaco-editor/nls/lang/de'),
  'es-ES': () => import('monaco-editor/nls/lang/es'),
  'fr-FR': () => import('monaco-editor/nls/lang/fr'),
  'it-IT': () => import('monaco-editor/nls/lang/it'),
  'ja-JP': () => import('monaco-editor/nls/lang/ja'),
  'ko-KR': () => import('monaco-editor/nls/lang/ko'),
  'ru-RU': () => import('monaco-editor/nls/lang/ru'),
  'tr-TR': () => import('monaco-editor/nls/lang/tr'),
  'zh-CN': () => import('monaco-editor/nls/lang/zh-cn'),
  'zh-TW': () => import('monaco-editor/nls/lang/zh-tw'),
}

/** Must have ended before the component's code runs: it reads its table once, as it starts. */
export async function loadEditorTexts(): Promise<void> {
  await tables[i18n.resolvedLanguage ?? i18n.language]?.()
}
