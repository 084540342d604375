import { listOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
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

/**
 * What is stored of a project, of whichever state of its code. What is compared with the same baseline comes first, and
 * of that the newest.
 */
export function reviewsLike<Entry>(stored: ReadonlyMap<string, Entry>, key: string) {
  const [version, root, baseline, , language] = partsOf(key)
  const reviews = [...stored].reverse().flatMap(([other, entry]) => {
    const [itsVersion, itsRoot, itsBaseline, revision, itsLanguage] = partsOf(other)
    const isLike = itsVersion === version && itsRoot === root && itsLanguage === language
    return isLike ? [{ key: other, isSame: itsBaseline === baseline, revision, entry }] : []
  })
  return [...reviews.filter(({ isSame }) => isSame), ...reviews.filter(({ isSame }) => !isSame)]
}

const partsOf = (key: string): unknown[] => listOf(tryJson(key))
