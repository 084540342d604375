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
  const [version, root, baseline, , language] = partsOf(key)
  const others = [...stored].filter(([other]) => {
    const parts = partsOf(other)
    return parts[0] === version && parts[1] === root && parts[4] === language
  })
  return (others.findLast(([other]) => partsOf(other)[2] === baseline) ?? others.at(-1))?.[1]
}

const partsOf = (key: string): unknown[] => listOf(tryJson(key))
