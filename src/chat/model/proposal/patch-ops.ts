import { isRecord, isText, type JsonObject } from '../../../base/record'
import type { PatchOp } from '../cards'

/** A model's proposal that is longer is one that nobody reviews. */
const mostOps = 50

/** These lead to what all objects share. */
const forbidden: ReadonlySet<unknown> = new Set(['__proto__', 'prototype', 'constructor'])

const isPatchOp = (value: unknown): value is PatchOp =>
  isRecord(value) &&
  ['add', 'replace', 'remove'].includes(value.op as string) &&
  Array.isArray(value.path) &&
  value.path.length > 0 &&
  value.path.every((key) => isText(key) && !forbidden.has(key)) &&
  (value.op === 'remove' || Object.hasOwn(value as JsonObject, 'value'))

/** The list itself when each of its operations can be tried; else nothing. */
export const checkPatchOps = (list: unknown, most = mostOps): PatchOp[] | undefined =>
  Array.isArray(list) && list.length > 0 && list.length <= most && list.every(isPatchOp) ? list : undefined

/** As long as they are: what our own code makes of an import has thousands. */
export function validatePatchOps(list: unknown): asserts list is PatchOp[] {
  if (!checkPatchOps(list, Number.POSITIVE_INFINITY)) throw new Error('Invalid patch operations.')
}
