import { onceIn } from '../../base/once-in'
import { type LanguageId, languageOf } from '../languages/languages'
import type { Program } from '../program/program'
import type { Excerpts, Part } from './excerpts'

/** `createMap(mapper, Order, OrderDto, …)`, `CreateMap<Order, OrderDto>()` */
const mapping = /\bcreateMap\(\s*\w+,\s*(\w+),\s*(\w+)|\bCreateMap<(\w+), *(\w+)>/g
/** `mapper.mapAsync(order, Order, OrderDto)`, `mapper.Map<List<OrderDto>>(orders)`, `orders.ProjectTo<OrderDto>(…)` */
const mapped =
  /\.map(?:Array)?(?:Async)?\([^;]{0,200}?,\s*(\w+),\s*(\w+)|\.(?:Map|ProjectTo)<(?:\w+<)?(\w+)>/g

/** Finds what says how one type is made of another: a mapper does it out of sight. */
export class MappedTypes {
  readonly #all = new Map<LanguageId, ReadonlyMap<string, Part[]>>()

  constructor(
    private readonly program: Program,
    private readonly excerpts: Excerpts,
  ) {}

  /** The mappings that lead to the types which a part makes so. */
  of({ module: { language }, text }: Part): readonly Part[] {
    if (language !== 'javascript' && language !== 'csharp') return []
    const wanted = Array.from(text.matchAll(mapped), ([, , to, type]) => to ?? type!)
    if (wanted.length === 0) return []
    const known = onceIn(this.#all, language, () => this.#read(language))
    return wanted.flatMap((name) => known.get(name) ?? [])
  }

  #read(language: LanguageId): ReadonlyMap<string, Part[]> {
    const found = new Map<string, Part[]>()
    for (const path of this.program.paths) {
      if (languageOf(path)?.id !== language) continue
      const text = this.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
      if (!/createMap[(<]/i.test(text)) continue
      for (const { 2: to, 4: type, index } of text.matchAll(mapping)) {
        const module = this.program.module(path)
        if (!module) continue
        const part = this.excerpts.statement(module, text.slice(0, index).split('\n').length)
        onceIn(found, (to ?? type)!, () => []).push(part)
      }
    }
    return found
  }
}
