import { onceIn } from '../../base/once-in'
import { type LanguageId, languageOf } from '../languages/languages'
import { folderOf } from '../program/links/paths'
import type { Program } from '../program/program'
import type { Module } from '../program/values'

/** Where something is defined. */
export interface Place {
  path: string
  line: number
}

type Index = Map<LanguageId, ReadonlyMap<string, Place[]>>

/** Of more things with one name, nobody knows which is meant. */
const mostMeant = 3

const types =
  /^[ \t]*(?:[\w()]+[ \t]+){0,5}(?:class|interface|trait|struct|enum|record|type)[ \t]+(\w+)|^\t(\w+) (?:struct|interface) \{/gm

const control = String.raw`(?!(?:if|for|while|switch|catch|return|else|do|new|throw|await|yield|case|using|lock|foreach|function)\b)`
const methodOfClass = new RegExp(
  String.raw`^[ \t]+${control}(?:[\w<>[\],.?@]+[ \t]+){1,7}(\w+)(?:<[^<>\n]*>)?\([^;\n]*$`,
  'gm',
)
const methodOfScript = new RegExp(
  [
    String.raw`^[ \t]*(?:[a-z]+[ \t]+){0,4}function\*?[ \t]+(\w+)`,
    String.raw`^(?:export )?const (\w+)\b(?! = require\()`,
    String.raw`\.(\w+) = (?:async )?(?:function\b|\()`,
    String.raw`^[ \t]+${control}(?:[a-z]+[ \t]+){0,4}(\w+)\??(?:<[^<>\n]*>)?\([^\n]*\)(?:: [^\n]+| \{)$`,
    String.raw`^[ \t]+['"](\w+)['"],\n[ \t]+(?:async )?function\b`,
    String.raw`^[ \t]+(?:(?:public|private|protected|static|async|override)[ \t]+){1,4}(\w+)(?:<[^<>\n]*>)?\($`,
  ].join('|'),
  'gm',
)

/** `sanitize: { link: (link) => { … } }` */
const members = /^[ \t]+(\w+): (?:async )?(?:function\b|\(?[\w, ]*\)? =>)/gm

const functions: Record<LanguageId, RegExp> = {
  javascript: methodOfScript,
  java: methodOfClass,
  csharp: methodOfClass,
  python: /^[ \t]*(?:async )?def (\w+)/gm,
  go: /^func (?:\([^)\n]*\) )?(\w+)/gm,
  rust: /^[ \t]*(?:[\w()]+ ){0,4}fn (\w+)/gm,
  php: /^[ \t]*(?!use )(?:[a-z]+ ){0,4}function &?(\w+)/gm,
}

/** What runs in browsers often has functions of the same names, which ask the server. */
const forPages = /(?:^|\/)(?:client|docs|front-?end|public|static|themes|ui|web-?app)\//i

/** What only tests put in the place of something says nothing of it. */
const standsIn = /(?:^|[/_.-])mocks?[/_.-]/i

const generated = /code generated|auto-?generated|@generated|do not edit/i

const plain = (text: string) => text.replace(/[^a-z0-9]/gi, '').toLowerCase()

/** Finds functions and types by their names alone, for where nobody tells what something is called on. */
export class Definitions {
  readonly #types: Index = new Map()
  readonly #functions: Index = new Map()

  readonly #members: Index = new Map()
  readonly #generated = new Map<string, boolean>()

  constructor(private readonly program: Program) {}

  /** In Go, types with a small letter are known to their own folder only. */
  type(name: string, { language, path: from }: Module): readonly Place[] {
    const all = onceIn(this.#types, language, () => this.#read(language, types)).get(name) ?? []
    const known = /^[a-z]/.test(name) ? all.filter(({ path }) => folderOf(path) === folderOf(from)) : all
    return known.length === 1 ? known : []
  }

  /** @param owners what it is called on, the nearest first: `adminForms` may be a thing from `admin-forms.ts` */
  function(name: string, { language, path }: Module, ...owners: string[]): readonly Place[] {
    const isPage = forPages.test(path)
    const find = (all: Index, definition: RegExp) =>
      (onceIn(all, language, () => this.#read(language, definition)).get(name) ?? []).filter(
        (one) => isPage || !forPages.test(one.path),
      )
    const [owner = ''] = owners
    // In Rust, each function of a type stands in an `impl` of that.
    const isOfOwner = ({ path }: Place) =>
      language !== 'rust' ||
      !/^[A-Z]/.test(owner) ||
      new RegExp(`impl\\b.*\\b${owner}\\b`).test(this.#textOf(path))
    const known = find(this.#functions, functions[language]).filter(isOfOwner)
    // A client and a server that tools made know nothing of what is answered.
    const written = known.filter((one) => !this.isGenerated(one.path))
    const all = written.length > 0 ? written : known
    const within = language === 'javascript' ? find(this.#members, members) : []
    const [kind = ''] = /[A-Z]?[a-z]{3,}\d*$/.exec(owners[0] ?? '') ?? []
    for (const word of new Set([...owners, kind].map(plain))) {
      const own = word.length > 3 ? [...all, ...within].filter(({ path }) => plain(path).includes(word)) : []
      if (own.length > 0 && own.length <= mostMeant) return own
    }
    // Things of packages have methods as `get` and `filter`, too.
    return all.length <= mostMeant && /.[A-Z_]/.test(name) ? all : []
  }

  isGenerated(path: string): boolean {
    return onceIn(this.#generated, path, () => generated.test(this.program.excerpt(path, 1, 12)))
  }

  #textOf(path: string): string {
    return this.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  }

  #read(language: LanguageId, definition: RegExp): ReadonlyMap<string, Place[]> {
    const found = new Map<string, Place[]>()
    for (const path of this.program.paths) {
      if (languageOf(path)?.id !== language || standsIn.test(path)) continue
      const text = this.#textOf(path)
      let [line, counted] = [1, 0]
      for (const match of text.matchAll(definition)) {
        for (
          let at = text.indexOf('\n', counted);
          at >= 0 && at < match.index;
          at = text.indexOf('\n', at + 1)
        ) {
          line++
          counted = at + 1
        }
        const name = match.slice(1).find((one) => one !== undefined)!
        onceIn(found, name, () => []).push({ path, line })
      }
    }
    return found
  }
}
