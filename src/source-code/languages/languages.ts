import type { SourceCode } from '../code'
import type { Syntax } from '../syntax'
import { readCSharp } from './csharp'
import { withoutDirectives } from './csharp-directives'
import { withExtensionBlocks } from './csharp-extensions'
import { withoutDoubledQuotes } from './csharp-quotes'
import { readGo } from './go'
import { readJava } from './java'
import { readJavaScript } from './javascript'
import { readPhp } from './php'
import { readPython } from './python'
import { readRust } from './rust'

export type LanguageId = 'javascript' | 'python' | 'go' | 'java' | 'csharp' | 'rust' | 'php'

interface Language {
  id: LanguageId
  grammar: string
  read: (root: Syntax) => SourceCode
  /** Writes what its grammar can't read in another way, of the same length. */
  prepare?: (text: string) => string
}

const language = (id: LanguageId, read: Language['read'], grammar: string = id): Language => ({
  id,
  grammar,
  read,
})
const typescript = language('javascript', readJavaScript, 'typescript')
const javascript = language('javascript', readJavaScript)

const byExtension: Record<string, Language> = {
  ts: typescript,
  mts: typescript,
  cts: typescript,
  tsx: language('javascript', readJavaScript, 'tsx'),
  js: javascript,
  mjs: javascript,
  cjs: javascript,
  jsx: javascript,
  py: language('python', readPython),
  go: language('go', readGo),
  java: language('java', readJava),
  cs: {
    ...language('csharp', readCSharp, 'c-sharp'),
    prepare: (text) => withExtensionBlocks(withoutDirectives(withoutDoubledQuotes(text))),
  },
  rs: language('rust', readRust),
  php: language('php', readPhp),
}

/** The language that a file is written in, as far as we read it. */
export const languageOf = (path: string): Language | undefined =>
  byExtension[/\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? '']

/** What has to be loaded before files of these names can be read. */
export function grammarsFor(paths: Iterable<string>): Set<string> {
  const names = new Set<string>()
  for (const path of paths) {
    const found = languageOf(path)
    if (found) names.add(found.grammar)
    // Comments of scripts write types as TypeScript does.
    if (found?.grammar === 'javascript') names.add('typescript')
    // The JSON in a program of Rust is read as a script.
    if (found?.id === 'rust') names.add('javascript')
  }
  return names
}
