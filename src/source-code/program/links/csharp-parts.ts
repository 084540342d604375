import type { TypeCode } from '../../code'
import type { Program } from '../program'
import type { Module } from '../values'
import { projectAround } from './csharp'

const whole = new WeakSet<TypeCode>()

/**
 * `partial class Car` may stand in several files of a project: each part then has the fields of all, what stands above
 * them and what they build on. Methods stay where their imports are.
 */
export function joinParts(program: Program, code: TypeCode, { path, code: { space } }: Module): void {
  if (!code.partial || whole.has(code)) return
  const project = projectAround(program, path)
  const parts = program.defining('csharp', code.name).flatMap((other): TypeCode[] => {
    const part = other.code.space === space ? other.types.get(code.name)?.code : undefined
    return part?.partial && projectAround(program, other.path) === project ? [part] : []
  })
  if (!parts.includes(code)) return
  const fields = parts.flatMap((part) => part.fields)
  const marks = parts.flatMap((part) => part.marks)
  const bases = new Map(parts.flatMap((part) => part.bases).map((base) => [JSON.stringify(base), base]))
  for (const part of parts) {
    whole.add(part)
    Object.assign(part, { fields, marks, bases: [...bases.values()] })
  }
}
