import { onceIn } from '../../base/once-in'
import type { Import } from '../code'
import { goFiles, goFolder } from './links/go'
import { folderOf } from './links/paths'
import type { Program } from './program'
import type { Module } from './values'

/** Finds the packages of Go: all files of a folder are one, and share their names. */
export class GoPackages {
  readonly #packages = new Map<string, readonly Module[]>()
  /** The same by the names under which they are imported. */
  readonly #importedPackages = new Map<string, readonly Module[]>()
  readonly #renamed = new WeakMap<Module, ReadonlyMap<string, Import>>()
  readonly #siblings = new WeakMap<Module, readonly Module[]>()
  readonly #declared = new WeakMap<readonly Module[], ReadonlyMap<string, Module>>()

  constructor(private readonly program: Program) {}

  #package(folder: string): readonly Module[] {
    return onceIn(this.#packages, folder, () =>
      goFiles(this.program, folder).flatMap((path) => this.program.module(path) ?? []),
    )
  }

  /** That of the project which an import of Go names. */
  imported(from: string): readonly Module[] {
    return onceIn(this.#importedPackages, from, () => {
      const folder = goFolder(this.program, from)
      return folder === undefined ? [] : this.#package(folder)
    })
  }

  /** A package of Go may have another name than its folder. */
  renamedIn(module: Module): ReadonlyMap<string, Import> {
    const known = this.#renamed.get(module)
    if (known) return known
    const renamed = new Map<string, Import>()
    for (const one of module.code.imports) {
      const space = this.imported(one.from)[0]?.code.space
      if (space && space !== one.local) renamed.set(space, one)
    }
    this.#renamed.set(module, renamed)
    return renamed
  }

  /** Files that share their names with this one. */
  siblings(module: Module): readonly Module[] {
    const known = this.#siblings.get(module)
    if (known) return known
    const siblings = module.language === 'go' ? this.#package(folderOf(module.path)) : [module]
    this.#siblings.set(module, siblings)
    return siblings
  }

  /** Which file of a package of Go declares a name. */
  declaredBy(module: Module): ReadonlyMap<string, Module> {
    const files = this.siblings(module)
    const known = this.#declared.get(files)
    if (known) return known
    const declared = new Map<string, Module>()
    for (const file of files) {
      for (const one of file.code.body) {
        const name =
          one.is === 'let' ? one.to : one.is === 'type' || one.is === 'function' ? one.code.name : undefined
        const isMethod = one.is === 'function' && one.code.receiver !== undefined
        if (typeof name === 'string' && !isMethod && !declared.has(name)) declared.set(name, file)
      }
    }
    this.#declared.set(files, declared)
    return declared
  }
}
