import { onceIn } from '../../base/once-in'
import type { Import, Statement } from '../code'
import { isInReach, nearestFirst } from './links/csharp'
import type { Program } from './program'
import type { Located, Module } from './values'

/** Finds types by the package or namespace that they are in, as Java, C# and PHP name them. */
export class Spaces {
  readonly #types = new Map<string, Located<'type'> | undefined>()

  constructor(private readonly program: Program) {}

  /** In languages that import by name: of the same space, or of one that the file opens. */
  seenFrom(module: Module, name: string): Located<'type'> | undefined {
    return onceIn(this.#types, `${module.path} ${name}`, () => this.#searched(module, name))
  }

  #searched(module: Module, name: string): Located<'type'> | undefined {
    const { space, imports } = module.code
    const open = new Set(imports.flatMap(({ local, from }) => (local === '*' ? [from] : [])))
    const type =
      this.named(module, name, (other) => other === space) ??
      this.named(
        module,
        name,
        (other) => open.has(other) || (module.language === 'csharp' && space.startsWith(other)),
      )
    // C# can import for all files at once, and most programs do.
    if (type || module.language !== 'csharp') return type
    return this.named(module, name, (_, path) => isInReach(this.program, module.path, path))
  }

  /** `Prices.Sale`, said in `Shop.Web`, mostly means `Shop.Prices.Sale`. */
  inSpaceOf(module: Module, place: string, name: string): Located<'type'> | undefined {
    return onceIn(this.#types, `${module.path} ${place}.${name}`, () => {
      const around = module.code.space.split('.')
      for (let depth = around.length; depth >= 0; depth--) {
        const space = [...around.slice(0, depth), place].join('.')
        const found = this.named(module, name, (other) => other === space)
        if (found) return found
      }
      return undefined
    })
  }

  named(
    module: Module,
    name: string,
    isRight: (space: string, path: string) => boolean,
  ): Located<'type'> | undefined {
    let inner: Located<'type'> | undefined
    const all = this.program.defining(module.language, name.replace(/`\d+$/, ''))
    // Programs of one solution may each have a type of that name.
    for (const other of module.language === 'csharp' ? nearestFirst(this.program, module.path, all) : all) {
      const type = isRight(other.code.space, other.path) ? typeIn(other, name) : undefined
      // In Java, a class within another one has a longer name.
      const isInner = module.language === 'java' && !other.code.body.some(declares(type))
      if (type && !isInner) return type
      if (type && !this.#isHiddenBy(module, other, name)) inner ??= type
    }
    return inner
  }

  /** With `import jakarta.ws.rs.core.*`, a `Response` within another class isn't meant, but for those that build on it. */
  #isHiddenBy({ code: { imports, body } }: Module, other: Module, name: string): boolean {
    const isOfPackage = ({ local, from }: Import) =>
      local === '*' && !this.program.paths.some((path) => path.includes(`/${from.replaceAll('.', '/')}/`))
    const isBase = (one: Statement) =>
      one.is === 'type' &&
      one.code.bases.some((base) => base.is === 'named' && other.types.has(base.name) && base.name !== name)
    // `import static shop.Limits.Page.*`
    const isWithin = ({ from }: Import) =>
      from.startsWith(`${other.code.space}.`) &&
      other.types.has(from.slice(other.code.space.length + 1).split('.', 1)[0]!)
    return imports.some(isOfPackage) && !imports.some(isWithin) && !body.some(isBase)
  }
}

const declares = (type: Located<'type'> | undefined) => (one: Statement) =>
  one.is === 'type' && one.code === type?.code

/** `Endpoint\`2` is the one of that name with two types in its brackets. */
export const typeIn = ({ types, generic }: Module, name: string) => generic.get(name) ?? types.get(name)
