/*
 * Gathers, file by file, either the names that a script or Python file imports or the fact that a
 * file holds a main function, and later works out from these which files lead to a given set.
 * Files must have gone through `index` before `above` is asked, as `above` reads only what was
 * stored there. Languages with a pattern in `mains` are answered from the stored paths alone; for
 * the others imports are resolved to files and followed backwards.
 */
import { type LanguageId, languageOf } from '../languages/languages'
import { ScriptPaths } from '../program/links/javascript'
import { pythonModule } from '../program/links/python'
import type { Program } from '../program/program'

const scriptImports = /(?:\bfrom|\brequire\(|\bimport\(?)\s*['"]([^'"\n]+)['"]/g
const pythonImports = /^[ \t]*(?:from[ \t]+([.\w]+)[ \t]+import[ \t]+([\w, \t(]+)|import[ \t]+([.\w]+))/gm

/** Where a program begins in languages that say it. */
const mains: Partial<Record<LanguageId, RegExp>> = {
  go: /^func main\(\)/m,
  rust: /\bfn main\(\)/,
  csharp: /\bWebApplication\.CreateBuilder\b|\bstatic\s+(?:async\s+)?\w+\s+Main\s*\(/,
}

/** Finds the files that put a program together, though they may know nothing of its framework. */
export class Starts {
  /**
   * By importing file, the names as written in it; they are resolved to files only in `above`.
   */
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
      // What is imported from a package may be a module itself, so both are tried: `from a import
      // b, c` gives `a`, `a.b` and `a.c`, and `from . import b` gives `.` and `.b` without a
      // second dot.
      const names = [...text.matchAll(pythonImports)].flatMap(([, from, what, whole]) =>
        whole
          ? [whole]
          : [from!, ...what!.split(/[,(\s]+/).map((one) => `${from}${from!.endsWith('.') ? '' : '.'}${one}`)],
      )
      this.#specifiers.set(path, names)
    } else if (language && mains[language]?.test(text)) this.#mains.push(path)
  }

  /** The files that lead to these, directly or through others, and where the program begins among them. */
  above(language: LanguageId, paths: ReadonlySet<string>): { starts: string[]; all?: ReadonlySet<string> } {
    // Here the given paths play no part, and `all` stays undefined.
    if (mains[language]) return { starts: this.#mains.filter((path) => languageOf(path)?.id === language) }
    // Turns the imports round: from each file to those that import it. A file that imports itself
    // is left out, or it could never count as a start.
    const importers = new Map<string, string[]>()
    for (const [path, names] of this.#specifiers) {
      if (languageOf(path)?.id !== language) continue
      for (const name of names) {
        const found =
          language === 'python' ? pythonModule(this.program, name, path) : this.#scripts.find(name, path)
        if (found && found !== path) importers.set(found, [...(importers.get(found) ?? []), path])
      }
    }
    // Also marks what was visited, so that circular imports end. If `b` imports `a` and `a`
    // imports the given `r`, this becomes `a` and `b`, and only `b` is a start.
    const above = new Set<string>()
    const climb = (path: string): void => {
      for (const importer of importers.get(path) ?? []) {
        if (above.has(importer)) continue
        above.add(importer)
        climb(importer)
      }
    }
    for (const path of paths) climb(path)
    // What nobody loads is a start of its own.
    return { starts: [...above].filter((path) => !importers.has(path)), all: new Set([...above, ...paths]) }
  }
}
