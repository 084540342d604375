import { isRecord } from '../../../base/record'
import { valueAt } from '../../../openapi/json-pointer'
import { applyOperation } from '../../../openapi/patch-text'
import { isStandardMethod } from '../../../openapi/path-item'
import { findOperation, operationKeys } from '../../../openapi/reading/operations'
import type { PatchOp } from '../cards'

/**
 * The document after the operations, which a model wrote without seeing all of it: holders that are missing are made,
 * what to replace may be new, and what to remove may be gone.
 */
export const applyOps = (document: unknown, ops: readonly PatchOp[]): unknown => ops.reduce(applyOp, document)

function applyOp(document: unknown, change: PatchOp): unknown {
  const { op, path: written, value } = change
  const members = membersOf(change)
  if (members && isRecord(valueAt(document, written))) return applyOps(document, members)
  const path = placeOf(written, document)
  if (op === 'remove') {
    return valueAt(document, path) === undefined ? document : applyOperation(document, { op, path })
  }
  let changed = document
  for (const [index, key] of path.entries()) {
    const place = path.slice(0, index)
    const holder = valueAt(changed, place)
    if (Array.isArray(holder) && key === '-') path[index] = String(holder.length)
    else if (key === '-' || !(isRecord(holder) || Array.isArray(holder))) {
      throw new Error(`The document has no ${key === '-' ? 'list' : 'object'} at ${place.join(' > ')}.`)
    }
    const next = path[index + 1]
    const here = path.slice(0, index + 1)
    const old = valueAt(changed, here)
    if (next !== undefined && (old === undefined || old === null)) {
      // A new list has no other place than its first: "200" is a member's name.
      const container = next === '-' || next === '0' ? [] : {}
      changed = applyOperation(changed, {
        op: old === null ? 'replace' : 'add',
        path: here,
        value: container,
      })
    }
  }
  const isThere = valueAt(changed, path) !== undefined
  return applyOperation(changed, { op: isThere ? op : 'add', path, value })
}

/**
 * Whoever adds to what holds paths, operations or components adds to it, and takes nothing away: the same change for each
 * member. Nothing for other changes.
 */
function membersOf({ op, path, value }: PatchOp): PatchOp[] | undefined {
  const isHolder = path.length < 3 && ['paths', 'webhooks', 'components'].includes(path[0]!)
  if (op !== 'add' || !isHolder || !isRecord(value)) return undefined
  return Object.entries(value).map(([key, member]) => ({ op, path: [...path, key], value: member }))
}

/** The changes in their smallest parts, so that two that only meet in a holder are told apart. */
export const inMembers = (ops: readonly PatchOp[]): PatchOp[] =>
  ops.flatMap((op) => {
    const members = membersOf(op)
    return members ? inMembers(members) : [op]
  })

/** Where a change is written: a path may only refer to its operations, and "GET" would be none. */
export function placeOf(written: readonly string[], document: unknown): string[] {
  const [section, path, key, additional] = written
  if (section !== 'paths' || path === undefined || key === undefined) return [...written]
  const isAdditional = key === 'additionalOperations'
  const method = isAdditional ? additional : key
  const found = method && findOperation(document, { method, path })
  if (found) return [...operationKeys(document, found), ...written.slice(isAdditional ? 4 : 3)]
  return [section, path, isStandardMethod(key) ? key.toLowerCase() : key, ...written.slice(3)]
}
