import { i18n } from '../../locales/i18n'

/** Another prompt judges anew: change this with it. */
export const promptVersion = 'change-review-v8.1-behavior-evidence'

/** In which language findings are written. */
export const findingLanguage = (): string => i18n.resolvedLanguage ?? i18n.language
