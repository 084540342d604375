import type { LanguageId } from '../languages/languages'
import type { Knowledge } from '../program/natives'
import { checkerLibrary } from './checkers'
import { csharpLibrary } from './csharp'
import { goLibrary } from './go'
import { javaLibrary } from './java'
import { scriptLibrary } from './javascript'
import { phpLibrary } from './php'
import { pythonLibrary } from './python'
import { rustLibrary } from './rust'

/** What programs use beside their framework. */
export const libraries: Partial<Record<LanguageId, readonly Knowledge[]>> = {
  javascript: [scriptLibrary, checkerLibrary],
  python: [pythonLibrary],
  go: [goLibrary],
  java: [javaLibrary],
  csharp: [csharpLibrary],
  rust: [rustLibrary],
  php: [phpLibrary],
}
