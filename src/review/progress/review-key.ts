import { i18n } from '../../locales/i18n'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'

/** Another prompt judges anew: change this with it. */
export const promptVersion = 'change-review-v8.1-behavior-evidence'

/** In which language findings are written. */
export const findingLanguage = (): string => i18n.resolvedLanguage ?? i18n.language

/** What a review belongs to: its progress and its decisions are kept under this key. */
export const reviewKey = (
  { root }: Pick<ProjectSnapshot, 'root'>,
  { baseline, revision }: Pick<ReviewWorkspace, 'baseline' | 'revision'>,
  language = findingLanguage(),
): string => JSON.stringify([promptVersion, root, baseline, revision, language])
