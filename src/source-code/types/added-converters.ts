import type { Tracing } from '../program/natives'
import { once } from '../program/once'

/** `options.Converters.Add(new TextConverter<OrderId>())`, for all that a program writes */
export const addedConverters = once(({ program }: Tracing) => {
  const found = new Map<string, string>()
  for (const path of program.paths) {
    const source = path.endsWith('.cs') ? program.excerpt(path, 1, Number.POSITIVE_INFINITY) : ''
    for (const [, converter = '', own] of source.matchAll(
      /\bConverters\.Add\(\s*new\s+(\w+)(?:<\s*(\w+))?/g,
    )) {
      const type = own ?? writtenBy(program, converter)
      if (type) found.set(type, converter)
    }
  }
  return found
})

/** `class OrderIdConverter : JsonConverter<OrderId>` */
function writtenBy(program: Tracing['program'], converter: string): string | undefined {
  for (const { types, code } of program.defining('csharp', converter)) {
    const [of] = (types.get(converter)?.code.bases ?? []).flatMap((one) => (one.is === 'named' ? one.of : []))
    if (of?.is !== 'named') continue
    // `using ShopId = Shop.Ids.OrderId;`
    return code.imports.find(({ local }) => local === of.name)?.imported ?? of.name
  }
  return undefined
}
