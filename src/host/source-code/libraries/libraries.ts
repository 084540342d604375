import type { LanguageId } from '../languages/languages'
import type { Knowledge } from '../program/natives'
import { checkerLibrary } from './checkers'
import { scriptLibrary } from './javascript'

/** What programs use beside their framework. */
export const libraries: Partial<Record<LanguageId, readonly Knowledge[]>> = {
  javascript: [scriptLibrary, checkerLibrary],
}
