import { onceIn } from '../../base/once-in'
import { publicSource } from '../../openapi/secrets/public-source'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { Route } from '../frameworks/routes'
import { type LanguageId, languageOf } from '../languages/languages'
import { sharedFolders } from '../program/links/paths'
import type { Program } from '../program/program'
import type { Module } from '../program/values'
import { isTestFile } from '../test-files'
import { statementLength } from './excerpts'
import { firstLines, isComment } from './shown-lines'

/**
 * What says how a program writes its answers: `property-naming-strategy: SNAKE_CASE`, `options.PropertyNamingPolicy = null`,
 * `mapper.setSerializationInclusion(NON_NULL)`, `pydantic==1.10`
 */
const writing =
  /(?:property[-_]?naming|naming[-_]?(?:strateg|polic))\w*(?:\.\w+)?[ "']*[:=(]|(?:serialization|property)[-_]?inclusion\b|\bset_?mix_?ins?\(|add_?mix_?in\(|mix_?ins?\w*\.put\(|ignore_?condition|null_?value_?handling|\bconverters\.add\(|contract_?resolver|write[-_]dates|\bwithout_?wrapping\(|rotate_refresh|^[ \t]*["']?pydantic(?:\[[\w,]*\])?["']?\s*[=<>~!^(]|\bparse_?int8\b|settypeparser\(|big_?number_?strings|date_?strings\b|decimal_?numbers\b|\btype_?cast\b/gim
/** What names columns says nothing of answers, nor does what holds for a single class. */
const isOther =
  /hibernate|doctrine|schema\.Naming|\borm\b|physical|implicit|@Json|^\s*(?:\/\/|\*|#)|^import\b|^using\b/i
/** Caches and clients write for nobody who calls. */
const isForItself = /cache|client|seed/i
const mostLines = 20
const longestLine = 200

/** Where a program says for many operations at once who may call them. */
const guarding =
  /\bHttpSecurity\b|\bInterceptorRegistry\b|\bShiroFilter\w*|^[ \t]*access_(?:control|decision_manager):|\b(?:AddAuthentication|AddJwt\w*|AddAuthorization|AddFallbackPolicy|FallbackPolicy|UseAuthentication|UseAuthorization)\b|\bDEFAULT_(?:PERMISSION|AUTHENTICATION)_CLASSES\b|^MIDDLEWARE\b|^\[(?:main|urls)\]|\bwithMiddleware\(|\bMiddlewareConsumer\b|\bAPP_GUARD\b|\buseGlobal(?:Filters|Guards|Interceptors|Pipes)\(|\$middlewareGroups\b/
/** Most files don't need to be read line by line. */
const mayGuard = new RegExp(guarding.source, 'm')
/** `web.ignoring().requestMatchers("/health")` */
const sparing = /\bignoring\(|permit_?all|anonymous|exclude_?path|\bexcept\b/i
const mostSpared = 12
/** The same in XML: `<security:http pattern="/api/**">…</security:http>`, `<security-constraint>…</security-constraint>` */
const guardingTags =
  /<((?:\w+:)?http|security-constraint)(?=[\s>])(?:[^>]*\/>|[^>]*>(?:(?!<\/\1>)[\s\S]){0,4000}<\/\1>)/g
const isOfSecurity = /\bschema\/security\b|<security-constraint>/
/** These parts refuse nobody. */
const besideGuards =
  /<!--[\s\S]*?-->|\s(?:use-expressions|entry-point-ref|xmlns(?::\w+)?)="[^"]*"|<(?:\w+:)?(?:(?:expression|access-denied)-handler|logout|custom-filter\s+ref="cors\w*")(?=[\s/])[^>]*\/>/gi
const longestConstant = 900
const mostFiles = 3
const longestFile = 2200
const saysNothing = (line: string) => isComment(line) || /^\s*(?:import|using|use|package)\b/.test(line)

const mounts =
  /(?<!\bcontext)(?:\.|->|::)(?:use(?!r(?:s|name|id|_|\())|group|with|middleware|layer|wrap|scope|nest|merge|add_?middleware)\w*\(/i
/** The same, for where nobody says which file is about routes. */
const putting: Partial<Record<LanguageId, RegExp>> = {
  csharp: /\.(?:MapGroup\(|UseMiddleware<|UsePathBase\()/,
  go: /\.(?:Use|Group|Mount|PathPrefix)\(/,
  javascript: /\b\w*(?:api|app|fastify|instance|routers?|server)\.(?:use|register|setGlobalPrefix)\(/i,
  php: /->(?:prefix|middleware|group|add)\(.*(?:=> ?|\bfunction\b)/,
  python: /\b(?:include_router|add_middleware|register_blueprint|before_request)\b/,
  rust: /\.(?:layer|nest|scope|wrap)\(|\bweb::scope\(/,
}
const mostMounts = 20
const mostMounting = 8
const mostOfRule = 4
const mostOfMount = 12

/** `if (isAdminServer) {`: a route may be there in some installations only. */
function conditionsAround(own: string, lines: readonly string[]): ReadonlySet<number> {
  const depthOf = (line: string) => line.search(/\S/)
  const found = new Set<number>()
  let depth = depthOf(own)
  for (let at = lines.length - 1; at >= 0 && depth > 0; at--) {
    const line = lines[at]!
    if (depthOf(line) < 0 || depthOf(line) >= depth) continue
    // What `} else {` stands for is said by the `if` that is as deep.
    depth = depthOf(line) + Number(/^\s*(?:\} ?)?el/.test(line))
    if (/^\s*(?:\} ?)?(?:if|else|elif|switch|case)\b/.test(line)) found.add(at)
  }
  return found
}

/** What Django is told about signing in, and of what stands before all views. */
const settingsOfDjango =
  /^[ ]{0,4}(?:MIDDLEWARE|REST_FRAMEWORK|AUTHENTICATION_BACKENDS|JWT_AUTH|SIMPLE_JWT|OAUTH2_PROVIDER|NINJA\w*)\b\s*\+?=/

interface File {
  path: string
  text: string
}

/** What holds for all operations of a program, and may stand far from each. */
export class ProgramRules {
  readonly #all = new Map<LanguageId, Record<'written' | 'guarded' | 'filters', readonly File[]>>()

  constructor(private readonly program: Program) {}

  /**
   * The lines that say how a program writes its answers, and the beginning of what says who may call it, each after its
   * place. A folder may hold several programs: those nearest to the handler count.
   */
  near({ language, path }: Pick<Module, 'language' | 'path'>): readonly string[] {
    const { written, guarded, filters } = onceIn(this.#all, language, () => {
      const found = { written: [] as File[], guarded: [] as File[], filters: [] as File[] }
      for (const file of this.#filesIn(language)) {
        if (!isForItself.test(file.path)) found.written.push(...linesIn(file, language))
        found.guarded.push(...guardsIn(file))
        if (language === 'java') found.filters.push(...filtersIn(file))
      }
      return found
    })
    return [written, guarded, filters].flatMap((files) =>
      nearest(files, path)
        .slice(0, mostFiles)
        .map((file) => `--- ${file.path} ---\n${file.text}`),
    )
  }

  /**
   * The lines above a route that may put something before it, and the conditions that it stands in:
   * `v1 := app.Group("/v1").Use(signedIn)`
   */
  above({ module: { path }, line }: Pick<Route, 'module' | 'line'>): readonly string[] {
    const lines = this.program.excerpt(path, 1, line).split('\n')
    const own = lines.pop()!
    const conditions = conditionsAround(own, lines)
    const found = lines.flatMap((one, at) => {
      if (conditions.has(at)) return [one]
      if (one.length > longestLine || !mounts.test(one) || saysNothing(one)) return []
      return lines.slice(at, at + Math.min(mostOfMount, statementLength(lines.slice(at, at + mostOfMount))))
    })
    return found.length > 0 ? [`--- ${path} ---\n${found.slice(-mostMounts).join('\n')}`] : []
  }

  /** Where routers and middleware are put together, in the files that do most of it: `v1 := app.Group("/v1")` */
  mounting(language: LanguageId): readonly string[] {
    const isPut = putting[language]
    if (!isPut) return []
    const files = [...this.#filesIn(language)].flatMap(({ path, text }) => {
      if (languageOf(path)?.id !== language || !isPut.test(text)) return []
      const lines = text.split('\n').flatMap((line, at) => {
        const isTold = isPut.test(line) && !isComment(line) && line.length <= longestLine
        return isTold ? [`${at + 1}: ${line.trim()}`] : []
      })
      return lines.length > 0 ? [{ path, lines }] : []
    })
    return files
      .toSorted((one, other) => other.lines.length - one.lines.length)
      .slice(0, mostMounting)
      .map(({ path, lines }) => {
        const text = lines.slice(0, mostMounts).join('\n')
        return `--- ${path} ---\n${publicSource(text, path)}`
      })
  }

  *#filesIn(language: LanguageId): Generator<File> {
    for (const [path, text] of this.program.settings) if (!isSecretFile(path)) yield { path, text }
    for (const path of this.program.paths)
      if (languageOf(path)?.id === language && !isTestFile(path))
        yield { path, text: this.program.excerpt(path, 1, Number.POSITIVE_INFINITY) }
  }
}

/** Those that stand above a file, such as where the program begins, and those that are as near as there are. */
function nearest(files: readonly File[], to: string): readonly File[] {
  const shared = new Map(files.map((file) => [file, sharedFolders(file.path, to)]))
  const most = Math.max(...shared.values())
  return files
    .filter((file) => {
      const count = shared.get(file)!
      return count === most || (count > 0 && count === file.path.split('/').length - 1)
    })
    .toSorted((one, other) => shared.get(other)! - shared.get(one)!)
}

function linesIn({ path, text }: File, language: LanguageId): File[] {
  // What `setTypeParser(builtins.DATE, (text) => {` does stands below it.
  const found = Array.from(text.matchAll(writing), ({ index }) => {
    const lines = text.slice(text.lastIndexOf('\n', index) + 1).split('\n', mostOfRule)
    return lines.slice(0, statementLength(lines)).join('\n')
  })
  const isOfOther = (line: string) =>
    (language !== 'python' && /pydantic/i.test(line)) ||
    (language !== 'javascript' && /type_?cast/i.test(line))
  const lines = [...new Set(found)].filter((all) => {
    const [line = ''] = all.split('\n', 1)
    return line.length <= longestLine && !isOther.test(line) && !isOfOther(line)
  })
  return lines.length > 0 ? [{ path, text: publicSource(lines.slice(0, mostLines).join('\n'), path) }] : []
}

function guardsInTags({ path, text }: File): File[] {
  if (!isOfSecurity.test(text)) return []
  const tags = publicSource(text, path).replace(besideGuards, '').match(guardingTags) ?? []
  const told = tags.join('\n').replace(/\s*\n\s*/g, '\n')
  return told ? [{ path, text: firstLines(told, longestFile * 2) }] : []
}

function guardsIn({ path, text: all }: File): File[] {
  if (path.endsWith('.xml')) return guardsInTags({ path, text: all })
  if (!mayGuard.test(all)) return []
  const text = publicSource(all, path)
  const lines = text.split('\n').filter((line) => !saysNothing(line))
  const told = lines.flatMap((line, at) =>
    settingsOfDjango.test(line) ? lines.slice(at, at + statementLength(lines.slice(at))) : [],
  )
  if (told.length > 0) return [{ path, text: firstLines(told.join('\n'), longestFile * 2) }]
  const at = lines.findIndex((line) => guarding.test(line))
  if (at < 0) return []
  const whole = lines.slice(at).join('\n')
  const cut = firstLines(whole, longestFile)
  // Exceptions often stand at the end.
  const left = cut === whole ? [] : whole.split('\n').slice(cut.split('\n').length - 1)
  const rest = left.filter((line) => sparing.test(line))
  return [{ path, text: [...constantsIn(cut, text), cut, ...rest.slice(0, mostSpared)].join('\n') }]
}

/** Every request meets them, though nothing names them: `class ServiceFilter extends OncePerRequestFilter` */
const filtering = /\bclass \w+(?:<[^\n{]{0,100}>)? (?:extends|implements) [^\n{]{0,200}Filter(?:Bean)?\b/
const refusing = /getheader|authorization|senderror|unauthorized|forbidden|\b40[13]\b/i

function filtersIn({ path, text: all }: File): File[] {
  const at = all.search(filtering)
  if (at < 0 || !refusing.test(all)) return []
  const above = all.slice(0, at).split('\n').length - 1
  const lines = publicSource(all, path).split('\n').slice(above)
  const text = lines.filter((line) => !saysNothing(line)).join('\n')
  return [{ path, text: firstLines(text, longestFile) }]
}

/** `requestMatchers(PERMITTED_PATHS).permitAll()` says nothing without them. */
const constantsIn = (shown: string, text: string): string[] =>
  [...new Set(shown.match(/\b[A-Z][A-Z\d]*_[A-Z\d_]+\b/g))].flatMap((name) => {
    const definition = new RegExp(String.raw`^.*\b${name}[ \t]*=[^=;][^;]{0,2000};`, 'm').exec(text)
    return definition && !shown.includes(definition[0]) ? definition[0].slice(0, longestConstant) : []
  })
