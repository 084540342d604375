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
  const codes = program.defining('csharp', converter).map(({ types }) => types.get(converter)?.code)
  const [of] = codes.flatMap((code) => code?.bases ?? []).flatMap((one) => (one.is === 'named' ? one.of : []))
  return of?.is === 'named' ? of.name : undefined
}
