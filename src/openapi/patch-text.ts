import { isRecord } from '../base/record'
import { setMember } from './document'
import { readSpec } from './parse-spec'
import { plainCopy } from './plain-copy'
import { updateSpec } from './update-spec'

/** Where a value stands: names of members and positions in lists; "-" is the place after a list's last item. */
export type DocumentPath = readonly (string | number)[]

export interface PatchOperation {
  op: 'add' | 'replace' | 'remove'
  path: DocumentPath
  /** Not for "remove". */
  value?: unknown
}

/**
 * Applies the operations, one after the other, to the text of a document. Comments, layout, quotes and digits stay
 * wherever the document does not change. Fails, with nothing done, when an operation does not fit.
 */
export function patchText(
  text: string,
  operations: readonly PatchOperation[],
  format: 'yaml' | 'json',
): string {
  const spec = readSpec(text)
  if (format === 'json' && !/^\s*[{[]/.test(text)) throw new Error('The text to change is not JSON.')
  return updateSpec(spec, operations.reduce<unknown>(applyOperation, spec.document))
}

/** A new document that shares all untouched parts with the old one. */
export const applyOperation = (document: unknown, { op, path, value }: PatchOperation): unknown =>
  change(document, op, path, 0, plainCopy(value))

function change(
  target: unknown,
  op: PatchOperation['op'],
  path: DocumentPath,
  depth: number,
  value: unknown,
): unknown {
  const key = path[depth]
  if (key === undefined) return value
  const isLast = depth === path.length - 1
  const inner = (old: unknown) => change(old, op, path, depth + 1, value)
  if (Array.isArray(target)) {
    const index = key === '-' ? target.length : /^\d+$/.test(String(key)) ? Number(key) : -1
    const isNew = isLast && op === 'add'
    if (index < 0 || index > target.length - (isNew ? 0 : 1)) throw missing(path, depth)
    if (isNew) return target.toSpliced(index, 0, value)
    return isLast && op === 'remove' ? target.toSpliced(index, 1) : target.with(index, inner(target[index]))
  }
  const name = String(key)
  if (!isRecord(target) || !(Object.hasOwn(target, name) || (isLast && op === 'add')))
    throw missing(path, depth)
  const copy = { ...target }
  if (isLast && op === 'remove') delete copy[name]
  else setMember(copy, name, inner(target[name]))
  return copy
}

const missing = (path: DocumentPath, depth: number): Error =>
  new Error(`The document has nothing at ${path.slice(0, depth + 1).join(' > ')}.`)
