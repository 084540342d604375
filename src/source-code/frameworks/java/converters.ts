import type { Tracing } from '../../program/natives'
import type { Typed } from '../../program/values'
import { isTestFile } from '../../test-files'
import { goTogether, onceAround } from './modules'

/** `class KindReader implements Converter<String, Kind>`, and a factory of these for whatever builds on a type */
const convertersOf = onceAround(({ program }, file): ReadonlySet<string> => {
  const modules = ['Converter', 'ConverterFactory'].flatMap((name) => program.building('java', name))
  return new Set(
    modules
      .filter(({ path }) => !isTestFile(path) && goTogether(program, path, file))
      .flatMap((module) => [...module.types.values()].flatMap(({ code }) => code.bases))
      .flatMap((base) => {
        const [from, to] = base.is === 'named' && /^Converter/.test(base.name) ? base.of : []
        const isOfText = from?.is === 'named' && from.name === 'String'
        return isOfText && to?.is === 'named' ? [to.name] : []
      }),
  )
})

/** Whether the program reads an enumeration from addresses in a way of its own, and not by the names of its choices. */
export function isConverted(tracer: Tracing, file: string, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined' || meaning.code.sort !== 'enum') return false
  const known = convertersOf(tracer, file)
  const names = [meaning.code.name, ...meaning.code.bases.map((one) => (one.is === 'named' ? one.name : ''))]
  return names.some((name) => known.has(name))
}
