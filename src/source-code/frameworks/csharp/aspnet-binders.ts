import type { JsonObject } from '../../../base/record'
import type { Mark } from '../../code'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Typed } from '../../program/values'
import { double, format, int64, string } from '../../types/basics'

// `options.ModelBinderProviders.Insert(0, new RowBinderProvider())`: types that a program finds by one value of a request.

interface Binder {
  /** The type that it is for, with all that build on it. */
  of: string
  /** The value that a request has in place of such a thing. */
  schema: JsonObject
}

const picks = /\btypeof\((\w+)\)\s*\.IsAssignableFrom\(|(?:\bIsAssignableTo\(|==)\s*typeof\((\w+)\)/g
const readsOneValue = /\bValueProvider\s*\.\s*GetValue\(\s*(?:\w+\.)?[Mm]odelName\b/

const sourceOf = ({ program }: Tracing, name: string): string =>
  program
    .defining('csharp', name)
    .flatMap(({ path, types }) => {
      const code = types.get(name)?.code
      return code ? [program.excerpt(path, code.line, code.lastLine)] : []
    })
    .join('\n')

/**
 * `[ModelBinder(typeof(CommaBinder))] int[] ids`: what stands for it in a request, if the class reads no more than that.
 * @param whole what its type says that it is
 */
export function boundBy(
  tracer: Tracing,
  mark: Mark | undefined,
  whole: JsonObject,
): JsonObject | 'as usual' | undefined {
  const binder = mark?.args.find(({ value }) => value.is === 'type')?.value
  const source = binder?.is === 'type' && binder.type.is === 'named' ? sourceOf(tracer, binder.type.name) : ''
  if (!readsOneValue.test(source) || /\b(?:Http)?(?:Context|Request)\b\s*\./.test(source)) return undefined
  const isText =
    whole.type === 'array' ? !/\.(?:Values|Length)\b/.test(source) : whole.properties !== undefined
  return isText ? parsedIn(source) : 'as usual'
}

const binders = once((tracer: Tracing): readonly Binder[] => {
  const { program } = tracer
  return program.building('csharp', 'IModelBinderProvider').flatMap(({ path, types }) =>
    [...types.values()].flatMap(({ code }) => {
      const method = code.methods.find(({ name }) => name === 'GetBinder')
      const source = method ? program.excerpt(path, method.line, method.lastLine) : ''
      const [, name = ''] = /\b(?:new\s+|typeof\()(\w*Binder)\b/.exec(source) ?? []
      const own = name ? sourceOf(tracer, name) : ''
      if (!readsOneValue.test(own)) return []
      return Array.from(source.matchAll(picks), ([, one, other]) => ({
        of: `${one ?? other}`,
        schema: parsedIn(own),
      }))
    }),
  )
})

function parsedIn(source: string): JsonObject {
  const [, type = ''] = /\b(\w+)\.(?:Try)?Parse\(/.exec(source) ?? []
  if (/^(?:int|long|short|Int\d\d)$/.test(type)) return int64
  if (/^(?:decimal|double|float)$/.test(type)) return double
  return type === 'Guid' ? format('uuid') : string
}

function buildsOn(tracer: Tracing, meaning: Meaning, name: string, depth = 0): boolean {
  if (meaning.is !== 'defined') return false
  if (meaning.code.name === name) return true
  return (
    depth < 10 &&
    tracer.meanings.bases(meaning).some((base) => buildsOn(tracer, tracer.meanings.of(base), name, depth + 1))
  )
}

/** What a request has in place of a thing of this type, if the program finds that by one value. */
export const foundBy = (tracer: Tracing, typed: Typed): JsonObject | undefined =>
  binders(tracer).find(({ of }) => buildsOn(tracer, tracer.meanings.of(typed), of))?.schema
