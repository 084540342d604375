import { type LanguageId, languageOf } from '../languages/languages'
import { goFiles, goFolder } from '../program/links/go'
import { ScriptPaths } from '../program/links/javascript'
import { pythonModule } from '../program/links/python'
import type { Program } from '../program/program'

const scriptImports = /(?:\bfrom|\brequire\(|\bimport\(?)\s*['"]([^'"\n]+)['"]/g
const goImports = /^\s*(?:import\s+)?(?:[\w.]+\s+)?"([\w./~-]+)"\s*$/gm
const pythonImports = /^[ \t]*(?:from[ \t]+([.\w]+)[ \t]+import[ \t]+([\w, \t(]+)|import[ \t]+([.\w]+))/gm

/** Where a program begins in languages that say it. */
const mains: Partial<Record<LanguageId, RegExp>> = {
  go: /^func main\(\)/m,
  rust: /\bfn main\(\)/,
  csharp: /\bWebApplication\.CreateBuilder\b|\bstatic\s+(?:async\s+)?\w+\s+Main\s*\(/,
}

/** Finds the files that put a program together, though they may know nothing of its framework. */
export class Starts {
  readonly #specifiers = new Map<string, string[]>()
  readonly #mains: string[] = []
  readonly #scripts: ScriptPaths

  constructor(private readonly program: Program) {
    this.#scripts = new ScriptPaths(program)
  }

  index(path: string, text: string): void {
    const language = languageOf(path)?.id
    if (language === 'javascript') {
      this.#specifiers.set(
        path,
        [...text.matchAll(scriptImports)].map(([, name]) => name!),
      )
    } else if (language === 'python') {
      const names = [...text.matchAll(pythonImports)].flatMap(([, from, what, whole]) =>
        whole
          ? [whole]
          : [from!, ...what!.split(/[,(\s]+/).map((one) => `${from}${from!.endsWith('.') ? '' : '.'}${one}`)],
      )
      this.#specifiers.set(path, names)
    } else if (language === 'go') {
      this.#specifiers.set(
        path,
        [...text.matchAll(goImports)].map(([, name]) => name!),
      )
    }
    if (language && mains[language]?.test(text)) this.#mains.push(path)
  }

  /** The files that lead to these, directly or through others, and where the program begins among them. */
  above(language: LanguageId, paths: ReadonlySet<string>): { starts: string[]; all?: ReadonlySet<string> } {
    const own = this.#mains.filter((path) => languageOf(path)?.id === language)
    if (mains[language] && language !== 'go') return { starts: own }
    const importers = new Map<string, string[]>()
    for (const [path, names] of this.#specifiers) {
      if (languageOf(path)?.id !== language) continue
      for (const name of names) {
        for (const found of this.#imported(language, name, path)) {
          if (found !== path) importers.set(found, [...(importers.get(found) ?? []), path])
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
    for (const path of paths) climb(path)
    const all = new Set([...above, ...paths])
    // What nobody loads is a start of its own.
    return { starts: mains[language] ? own : [...above].filter((path) => !importers.has(path)), all }
  }

  /** The files that an import brings in. */
  #imported(language: LanguageId, name: string, path: string): string[] {
    if (language === 'go') {
      const folder = goFolder(this.program, name)
      return folder === undefined ? [] : goFiles(this.program, folder)
    }
    const found =
      language === 'python' ? pythonModule(this.program, name, path) : this.#scripts.find(name, path)
    return found ? [found] : []
  }
}
