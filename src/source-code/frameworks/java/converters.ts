import { named } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Typed } from '../../program/values'
import { isTestFile } from '../../test-files'
import { goTogether, onceAround } from './modules'
import { tellingFiles } from './telling-files'

/**
 * `class KindReader implements Converter<String, Kind>`, and a factory of these for whatever builds on a type;
 * `class KindFormat implements Formatter<Kind>`, `binder.registerCustomEditor(Kind.class, …)`
 */
const convertersOf = onceAround(({ program }, file): ReadonlySet<string> => {
  const modules = ['Converter', 'ConverterFactory', 'Formatter'].flatMap((name) =>
    program.building('java', name),
  )
  const own = modules
    .filter(({ path }) => !isTestFile(path) && goTogether(program, path, file))
    .flatMap((module) => [...module.types.values()].flatMap(({ code }) => code.bases))
    .flatMap((base) => {
      if (base.is !== 'named') return []
      const [from, to] = base.name === 'Formatter' ? [named('String'), base.of[0]] : base.of
      const isOfText =
        /^(?:Converter|Formatter)/.test(base.name) && from?.is === 'named' && from.name === 'String'
      return isOfText && to?.is === 'named' ? [to.name] : []
    })
  const edited = tellingFiles(program).flatMap(([path, text]) =>
    goTogether(program, path, file)
      ? Array.from(text.matchAll(/\.registerCustomEditor\(\s*(\w+)\.class/g), ([, name]) => name!)
      : [],
  )
  return new Set([...own, ...edited])
})

/** Whether the program reads a type of its own from a text, in a way of its own: `?owner=12`. */
export function isReadFromText(tracer: Tracing, file: string, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined') return false
  const known = convertersOf(tracer, file)
  const names = [meaning.code.name, ...meaning.code.bases.map((one) => (one.is === 'named' ? one.name : ''))]
  return names.some((name) => known.has(name))
}

/** The same of an enumeration, which others read by the names of its choices. */
export function isConverted(tracer: Tracing, file: string, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  return meaning.is === 'defined' && meaning.code.sort === 'enum' && isReadFromText(tracer, file, typed)
}
