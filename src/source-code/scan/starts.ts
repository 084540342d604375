import { type LanguageId, languageOf } from '../languages/languages'
import { buildsOn } from '../program/links/crates'
import { goFiles, goFolder } from '../program/links/go'
import { ScriptPaths } from '../program/links/javascript'
import { folderOf, joined } from '../program/links/paths'
import { pythonModule } from '../program/links/python'
import type { Program } from '../program/program'

const scriptImports = /(?:\bfrom|\brequire\(|\bimport\(?)\s*['"]([^'"\n]+)['"]/g
/** Finds files by walking through folders, and loads them; those that describe tables add no routes. */
const loadsFolders =
  /^(?![\s\S]*(?:sequelize|mongoose|migrat))(?=[\s\S]*\b(?:readdir|glob)\w*\()[\s\S]*\b(?:require|import)\(\s*(?:[^'"\s)/]|['"][^'"\n]*['"]\s*\+)/i
const isComment = /^\s*\/\//
/** Each in a line of its own, or `import ("net/http"; "shop/cars")` */
const goImports = /(?:^[ \t]*(?:import\s*\(?\s*)?|;[ \t]*)(?:[\w.]+\s+)?"([\w./~-]+)"(?=\s*(?:$|;|\)))/gm
/** `require __DIR__ . '/admin.php'`, and other texts that name a PHP file. */
const phpImports = /['"]([^'"\n]+\.php)['"]/g
/** In brackets, names go on in the lines below. */
const pythonImports =
  /^[ \t]*(?:from[ \t]+([.\w]+)[ \t]+import[ \t]+(\([\w,\s]+|[\w, \t]+)|import[ \t]+([.\w]+))/gm

/** Where a program begins in languages that say it. */
const mains: Partial<Record<LanguageId, RegExp>> = {
  go: /^func main\(\)|\b(?:cobra\.Command|cli\.App|cli\.Command)\{/m,
  rust: /\bfn main\(\)/,
  csharp:
    /\bWebApplication\.Create\w*Builder\b|\bstatic\s+(?:async\s+)?\w+\s+Main\s*\(|^(?:await\s+)?\w+\.Run(?:Async)?\(/m,
}

/** Programs below these show how to use the main one, or try it out. */
const isTrial =
  /(?:^|\/)(?:integration|e2e|hack|(?:example|sample|demo|mock|fake|stub)s?|(?:load-?)?tests?|bench\w*)\//i

/** What lies here beside a program shows how to use it, or stands in for another one that it calls. */
export const isBeside = /(?:^|\/)(?:docker|(?:example|sample|demo|mock|fake|stub)s?)\//i
export const makesServer = /\b(?:Flask|FastAPI|Starlette|Sanic|express|[Ff]astify|Koa|Hono|createServer)\(/

export interface Leading {
  /** Where the program begins. */
  starts: string[]
  /** The files that lead to the files in question, each before those that it imports. */
  all?: ReadonlySet<string>
  /** Those of them that only examples and tests of the main program import. */
  trials?: ReadonlySet<string>
  /** The files that import each file by its name. */
  importers?: ReadonlyMap<string, readonly string[]>
}

/** Finds the files that put a program together, though they may know nothing of its framework. */
export class Starts {
  readonly #specifiers = new Map<string, string[]>()
  readonly #mains: string[] = []
  readonly #servers = new Set<string>()
  readonly #walkers: string[] = []
  readonly #scripts: ScriptPaths

  constructor(private readonly program: Program) {
    this.#scripts = new ScriptPaths(program)
  }

  index(path: string, text: string): void {
    const language = languageOf(path)?.id
    if (language === 'javascript') {
      if (loadsFolders.test(text)) this.#walkers.push(path)
      this.#specifiers.set(
        path,
        [...text.matchAll(scriptImports)]
          .filter(({ index }) => !isComment.test(text.slice(text.lastIndexOf('\n', index) + 1, index)))
          .map(([, name]) => name!),
      )
    } else if (language === 'python') {
      const names = [...text.matchAll(pythonImports)].flatMap(([, from, what, whole]) =>
        whole
          ? [whole]
          : [from!, ...what!.split(/[,(\s]+/).map((one) => `${from}${from!.endsWith('.') ? '' : '.'}${one}`)],
      )
      this.#specifiers.set(path, names)
    } else if (language === 'go' || language === 'php') {
      const found = text.matchAll(language === 'go' ? goImports : phpImports)
      this.#specifiers.set(
        path,
        [...found].map(([, name]) => name!),
      )
    }
    if (language && mains[language]?.test(text)) this.#mains.push(path)
    if (language && /^(?:javascript|python)$/.test(language) && makesServer.test(text))
      this.#servers.add(path)
  }

  /** The files that lead to these, by imports. */
  above(language: LanguageId, paths: ReadonlySet<string>): Leading {
    const begin = this.#mains.filter((path) => languageOf(path)?.id === language)
    // A workspace may have a hundred crates that know nothing of requests.
    const own = language === 'rust' ? begin.filter(buildsOn(this.program.settings, paths)) : begin
    if (mains[language] && language !== 'go') return { starts: own }
    const importers = new Map<string, string[]>()
    const imported = new Map<string, string[]>()
    for (const [path, names] of this.#specifiers) {
      if (languageOf(path)?.id !== language) continue
      for (const name of names) {
        for (const found of this.#imported(language, name, path)) {
          if (found === path) continue
          listIn(importers, found).push(path)
          listIn(imported, path).push(found)
        }
      }
    }
    const above = new Set<string>()
    const climb = (path: string): void => {
      for (const importer of importers.get(path) ?? []) {
        if (above.has(importer)) continue
        above.add(importer)
        climb(importer)
      }
    }
    // These load whole folders: which files they import can't be seen in their text.
    const walkers = language === 'javascript' ? this.#walkers : []
    for (const path of [...paths, ...walkers]) climb(path)
    const rest = new Set([...above, ...paths, ...walkers])
    // A file that nothing imports is a start of its own, and so is a server that only its own parts import.
    const isStart = (path: string) =>
      (importers.get(path) ?? []).every((one) => this.#servers.has(path) && imported.get(path)?.includes(one))
    const starts = mains[language] ? own : [...above].filter(isStart)
    const loadedBy = (first: readonly string[]): ReadonlySet<string> => {
      const all = new Set<string>()
      const descend = (path: string): void => {
        if (all.has(path) || !rest.has(path)) return
        all.add(path)
        for (const one of imported.get(path) ?? []) descend(one)
      }
      for (const path of first) descend(path)
      return all
    }
    const all = loadedBy([...starts, ...rest])
    // Elsewhere than in Go, frameworks load files that no import names.
    const tried =
      language === 'go' ? rest : loadedBy([...this.#servers].filter((path) => isBeside.test(path)))
    const isTried = language === 'go' ? isTrial : isBeside
    const real = loadedBy([...rest].filter((path) => !tried.has(path) || !isTried.test(path)))
    return { starts, all, importers, trials: new Set([...rest].filter((path) => !real.has(path))) }
  }

  /** The files that an import brings in. */
  #imported(language: LanguageId, name: string, path: string): readonly string[] {
    if (language === 'go') {
      const folder = goFolder(this.program, name)
      return folder === undefined ? [] : goFiles(this.program, folder)
    }
    if (language === 'php') {
      const own = name.replace(/^\/+/, '')
      const places = [joined(folderOf(path), own), joined('', own)]
      return places.filter((one): one is string => one !== undefined && this.program.has(one))
    }
    const found =
      language === 'python' ? pythonModule(this.program, name, path) : this.#scripts.find(name, path)
    return found ? [found] : []
  }
}

function listIn(lists: Map<string, string[]>, name: string): string[] {
  const known = lists.get(name) ?? []
  lists.set(name, known)
  return known
}
