/*
 * Pairs each supported language with the rules for its types. Typing the table as a `Record` over
 * `LanguageId` makes a missing language a compile error, so a lookup by language needs no
 * fallback.
 */
import type { LanguageId } from '../languages/languages'
import { csharpTypes } from './csharp'
import { goTypes } from './go'
import { javaTypes } from './java'
import { javascriptTypes } from './javascript'
import { phpTypes } from './php'
import { pythonTypes } from './python'
import type { TypeRules } from './rules'
import { rustTypes } from './rust'

export const typeRules: Record<LanguageId, TypeRules> = {
  javascript: javascriptTypes,
  python: pythonTypes,
  go: goTypes,
  java: javaTypes,
  csharp: csharpTypes,
  rust: rustTypes,
  php: phpTypes,
}
