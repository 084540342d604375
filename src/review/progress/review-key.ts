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
 * The last review of the same project, of whichever state of its code: of what is compared with the same baseline, if
 * there is one.
 */
export function lastReview<Entry>(stored: ReadonlyMap<string, Entry>, key: string): Entry | undefined {
  const reviews = reviewsLike(stored, key)
  const [, , baseline] = partsOf(key)
  return (reviews.findLast((review) => review.baseline === baseline) ?? reviews.at(-1))?.entry
}

/** The review of an earlier state of the same project. */
export const reviewAt = <Entry>(
  stored: ReadonlyMap<string, Entry>,
  key: string,
  revision: string,
): Entry | undefined => reviewsLike(stored, key).findLast((review) => review.revision === revision)?.entry

function reviewsLike<Entry>(stored: ReadonlyMap<string, Entry>, key: string) {
  const [version, root, , , language] = partsOf(key)
  return [...stored].flatMap(([other, entry]) => {
    const [itsVersion, itsRoot, baseline, revision, itsLanguage] = partsOf(other)
    const isLike = itsVersion === version && itsRoot === root && itsLanguage === language
    return isLike ? [{ baseline, revision, entry }] : []
  })
}

const partsOf = (key: string): unknown[] => listOf(tryJson(key))
