import { pointerKeys } from '../../../openapi/json-pointer'
import type { EndpointLocation } from '../../../openapi/move-operation'
import { formatOperationRef, parseOperationRef } from '../../../openapi/operation-ref'
import { isStandardMethod } from '../../../openapi/path-item'
import type { PatchOp } from '../cards'
import type { WorkingTask } from '../chat-session'

export interface FocusViolation {
  /** Of the operation in its list; -1 when the task itself is at fault. */
  opIndex: number
  path: string[]
  message: string
}

/** The operation to which a text such as a task's target refers: "get /pets". */
export function parseTarget(target: string): EndpointLocation | undefined {
  const place = parseOperationRef(target)
  return place?.path.startsWith('/') ? place : undefined
}

/** What reaches beyond the one operation to which a task is held, its path's parameters and the components in focus. */
export function checkFocusedScope(ops: readonly PatchOp[], task?: WorkingTask): FocusViolation[] {
  if (task?.mode !== 'focused' || !task.target) return []
  const target = parseTarget(task.target)
  if (!target) {
    return [{ opIndex: -1, path: [], message: `Invalid focused task target: ${task.target}` }]
  }
  const focus = (task.focus ?? []).filter((reference) => reference.startsWith('#/')).map(pointerKeys)
  const isInside = ({ path }: PatchOp) =>
    path[0] === 'components'
      ? focus.some((keys) => keys.every((key, index) => path[index] === key))
      : isOfTarget(path, target)
  return ops.flatMap((op, opIndex) => {
    if (isInside(op)) return []
    const message = `Focused task is locked to ${formatOperationRef(target.method, target.path)}; this operation targets ${op.path.join('/')}.`
    return [{ opIndex, path: op.path, message }]
  })
}

function isOfTarget([section, path, key, additional]: string[], target: EndpointLocation): boolean {
  if (section !== 'paths' || path !== target.path) return false
  const method = isStandardMethod(target.method)
    ? key
    : key === 'additionalOperations'
      ? additional
      : undefined
  return key === 'parameters' || method?.toLowerCase() === target.method
}
