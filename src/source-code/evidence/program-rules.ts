import { isSecretFile } from '../../openapi/secrets/secret-file'
import { type LanguageId, languageOf } from '../languages/languages'
import { onceIn } from '../program/names'
import type { Program } from '../program/program'
import { isTestFile } from '../test-files'

/**
 * What says how a program writes its answers: `property-naming-strategy: SNAKE_CASE`, `options.PropertyNamingPolicy = null`,
 * `mapper.setSerializationInclusion(NON_NULL)`, `pydantic==1.10`
 */
const writing =
  /(?:property[-_]?naming|naming[-_]?(?:strateg|polic))\w*(?:\.\w+)?[ "']*[:=(]|inclusion\b|\bset_?mix_?ins?\(|add_?mix_?in\(|ignore_?condition|null_?value_?handling|\bconverters\.add\(|contract_?resolver|write[-_]dates|\bwithout_?wrapping\(|rotate_refresh|^\s*["']?pydantic\b/gim
/** What names columns says nothing of answers, nor does what holds for a single class. */
const isOther =
  /hibernate|doctrine|schema\.Naming|\borm\b|physical|implicit|@Json|^\s*(?:\/\/|\*|#)|^import\b|^using\b/i
/** Caches and clients write for nobody who calls. */
const isForItself = /cache|client|seed/i
const mostLines = 8
const longestLine = 200

/** Where a program says for many operations at once who may call them. */
const guarding =
  /\bHttpSecurity\b|\bInterceptorRegistry\b|\bShiroFilter\w*|^\s*access_control:|\b(?:AddAuthorization|AddFallbackPolicy|FallbackPolicy|UseAuthorization)\b|\bDEFAULT_(?:PERMISSION|AUTHENTICATION)_CLASSES\b|\bwithMiddleware\(|\$middlewareGroups\b/m
const mostFiles = 3
const longestFile = 1800
const saysNothing = /^\s*(?:$|\/\/|\/?\*|#(?!\[)|import\b|using\b|use\b|package\b)/

interface File {
  path: string
  text: string
}

/** What holds for all operations of a program, and may stand far from each. */
export class ProgramRules {
  readonly #all = new Map<LanguageId, readonly string[]>()

  constructor(private readonly program: Program) {}

  /** The lines that say how it writes its answers, and the beginning of what says who may call it, each after its place. */
  of(language: LanguageId): readonly string[] {
    return onceIn(this.#all, language, () => {
      const files = [...this.#filesIn(language)]
      return [
        ...files
          .flatMap(({ path, text }) => (isForItself.test(path) ? [] : linesWith(path, text)))
          .slice(0, mostLines),
        ...files.flatMap(({ path, text }) => guardsIn(path, text)).slice(0, mostFiles),
      ]
    })
  }

  *#filesIn(language: LanguageId): Generator<File> {
    for (const [path, text] of this.program.settings) if (!isSecretFile(path)) yield { path, text }
    for (const path of this.program.paths)
      if (languageOf(path)?.id === language && !isTestFile(path))
        yield { path, text: this.program.excerpt(path, 1, Number.POSITIVE_INFINITY) }
  }
}

function linesWith(path: string, text: string): string[] {
  const found = Array.from(text.matchAll(writing), ({ index }) => {
    const end = text.indexOf('\n', index + 1)
    return text.slice(text.lastIndexOf('\n', index) + 1, end < 0 ? undefined : end)
  })
  return [...new Set(found)]
    .filter((line) => line.length <= longestLine && !isOther.test(line))
    .map((line) => `--- ${path} ---\n${line}`)
}

/** Settings are read whole: what stands above may hold for what follows. */
function guardsIn(path: string, text: string): string[] {
  const at = text.search(guarding)
  if (at < 0) return []
  const from = languageOf(path) ? text.lastIndexOf('\n', at) + 1 : 0
  const lines = text.slice(from).split('\n')
  const shown = lines.filter((line) => !saysNothing.test(line)).join('\n')
  return [`--- ${path} ---\n${shown.slice(0, longestFile)}`]
}
