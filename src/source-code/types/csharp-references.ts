import type { Tracing } from '../program/natives'
import type { Typed } from '../program/values'
import { csharpTypes } from './csharp'

const isText = /^(?:string|String|Uri|byte\[\])$/

/** Whether what is left out of a request is null, and not zero. */
export function isReference(tracer: Tracing, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'form') return meaning.type.is === 'list'
  if (meaning.is === 'foreign')
    return isText.test(meaning.name) || /^(?:list|map)$/.test(csharpTypes.holds[meaning.name] ?? '')
  const { code, module } = meaning
  return code.sort !== 'enum' && !/\bstruct\s/.test(tracer.program.excerpt(module.path, code.line, code.line))
}
