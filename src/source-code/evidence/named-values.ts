import { onceIn } from '../../base/once-in'
import { goFiles, goFolder } from '../program/links/go'
import { folderOf } from '../program/links/paths'
import type { Tracing } from '../program/natives'
import type { Module } from '../program/values'
import type { Excerpts, Part } from './excerpts'

/** `const bookSchema = z.object({ … })` */
const definition = /^(?:(?:export )?(?:const|let|var) (\w+)|(\w+)(?::[^=\n]+)? = )/gm
/** `const orders = require('./orders')`, `const { list: orders } = require('./orders')` */
const requiring =
  /^[ \t]*(?:const|let|var)[ \t]+(?:(\w+)|\{([^{}]*)\})[ \t]*=[ \t]*require\([ \t]*['"]([^'"\n]+)['"][ \t]*\)(?:\.(\w+))?/gm
/** What a file gives as a whole. */
const whole = /^(?:module\.exports|exports)[ \t]*=(?!=)|^export default\b/
/** Of these every file has some, and they say nothing of an operation. */
const usual = /^(?:app|log|logger|router)$/

interface Required {
  from: string
  /** Nothing for all of it. */
  name: string
}

/** Finds the values that names stand for: schemas and settings in scripts and Python, variables of packages in Go. */
export class NamedValues {
  /** The lines in which the values of a file are defined. */
  readonly #defined = new Map<Module, ReadonlyMap<string, number>>()
  readonly #required = new Map<Module, ReadonlyMap<string, Required>>()

  constructor(
    private readonly tracer: Tracing,
    private readonly excerpts: Excerpts,
  ) {}

  /** @param member of a whole file that goes by this name: `import * as users from './users'` */
  find(module: Module, name: string, member = ''): Part | undefined {
    if (module.language === 'go') return this.#inPackage(module, name, member)
    if (module.language !== 'javascript' && module.language !== 'python') return undefined
    const own = this.#in(module, name)
    if (own) return own
    const required = this.#requiredIn(module).get(name)
    if (required) return this.#exported(module, required.from, required.name || member || 'default')
    const taken = module.code.imports.find(({ local }) => local === name)
    if (!taken) return undefined
    return this.#exported(module, taken.from, taken.imported === '*' ? member : taken.imported)
  }

  #exported(module: Module, from: string, name: string, depth = 0): Part | undefined {
    const other = this.tracer.names.moduleAt(from, module)
    if (!other || depth > 3) return undefined
    const own = name === 'default' ? this.#whole(other) : this.#in(other, name)
    if (own) return own
    // `const User = require('./user')`, `module.exports = { User }`
    const required = this.#requiredIn(other).get(name)
    if (required) return this.#exported(other, required.from, required.name || 'default', depth + 1)
    for (const { as, from: next } of other.code.exports ?? []) {
      const found = next && (as === '*' || as === name) && this.#exported(other, next, name, depth + 1)
      if (found) return found
    }
    return undefined
  }

  #requiredIn(module: Module): ReadonlyMap<string, Required> {
    return onceIn(this.#required, module, () => requiredIn(this.#textOf(module)))
  }

  /** `module.exports = (request, response) => { … }` */
  #whole(module: Module): Part | undefined {
    const lines = this.#textOf(module).split('\n')
    const at = lines.findIndex((line) => whole.test(line))
    if (at < 0) return undefined
    const [, name] = /(?:=|default)\s*(\w+);?\s*$/.exec(lines[at]!) ?? []
    if (name) return this.#in(module, name)
    const isObject = /(?:=|default)\s*\{/.test(lines[at]!)
    return isObject ? undefined : { ...this.excerpts.statement(module, at + 1), is: 'function' }
  }

  /** `excludedPaths` from a file beside it, `requestid.HeaderKey` from another package */
  #inPackage(module: Module, name: string, member: string): Part | undefined {
    const { program } = this.tracer
    const taken = module.code.imports.find(({ local }) => local === name)
    const folder = taken ? goFolder(program, taken.from) : folderOf(module.path)
    if (folder === undefined) return undefined
    for (const path of goFiles(program, folder)) {
      const other = program.module(path)
      const line = other && this.#linesIn(other).get(taken ? member : name)
      if (line) return this.excerpts.statement(other, line)
    }
    return undefined
  }

  #in(module: Module, name: string): Part | undefined {
    const line = this.#linesIn(module).get(name)
    if (line) return this.excerpts.statement(module, line)
    const [made] = module.code.body.flatMap((one) =>
      one.is === 'function' && one.code.name === name ? [one.code] : [],
    )
    return made && this.excerpts.callable(module, made)
  }

  #linesIn(module: Module): ReadonlyMap<string, number> {
    return onceIn(this.#defined, module, () =>
      (module.language === 'go' ? variablesIn : valuesIn)(this.#textOf(module).split('\n')),
    )
  }

  #textOf({ path }: Module): string {
    return this.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  }
}

function valuesIn(lines: readonly string[]): ReadonlyMap<string, number> {
  const found = new Map<string, number>()
  for (const [at, text] of lines.entries()) {
    for (const [, constant, name = constant!] of text.matchAll(definition))
      if (!usual.test(name) && !text.includes('= require(')) found.set(name, at + 1)
  }
  return found
}

/** Variables of functions stand deeper than those of a package, but for these that share brackets. */
function variablesIn(lines: readonly string[]): ReadonlyMap<string, number> {
  const found = new Map<string, number>()
  let isTogether = false
  for (const [at, text] of lines.entries()) {
    if (/^(?:const|var) \(/.test(text)) isTogether = true
    else if (text.startsWith(')')) isTogether = false
    const [, name] = (isTogether ? /^\t(\w+)\b.*=/ : /^(?:const|var) (\w+)\b.*=/).exec(text) ?? []
    if (name) found.set(name, at + 1)
  }
  return found
}

function requiredIn(text: string): ReadonlyMap<string, Required> {
  const found = new Map<string, Required>()
  for (const [, local, several, from = '', name = ''] of text.matchAll(requiring)) {
    if (local) found.set(local, { from, name })
    for (const one of several?.split(',') ?? []) {
      const [own = '', as = own] = one.split(':').map((part) => part.trim())
      if (own) found.set(as, { from, name: own })
    }
  }
  return found
}
