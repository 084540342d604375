import { pointerKeys } from '../../../openapi/json-pointer'
import type { EndpointLocation } from '../../../openapi/move-operation'
import { formatOperationRef, parseOperationRef } from '../../../openapi/operation-ref'
import { isStandardMethod } from '../../../openapi/path-item'
import type { PatchOp } from '../cards'
import type { WorkingTask } from '../chat-session'

/** The operation to which a text such as a task's target refers: "get /pets". */
export function parseTarget(target: string): EndpointLocation | undefined {
  const place = parseOperationRef(target)
  return place?.path.startsWith('/') ? place : undefined
}

/**
 * What reaches beyond the one operation that the user has chosen, its path's parameters and the components in focus, in
 * words for the model. A target that was only guessed holds nobody.
 */
export function beyondTarget(ops: readonly PatchOp[], task?: WorkingTask): string[] {
  const target = task?.isHeld && task.target ? parseTarget(task.target) : undefined
  if (!target) return []
  const focus = (task?.focus ?? []).filter((reference) => reference.startsWith('#/')).map(pointerKeys)
  const isInside = ({ path }: PatchOp) =>
    path[0] === 'components'
      ? focus.some((keys) => keys.every((key, index) => path[index] === key))
      : isOfTarget(path, target)
  const held = formatOperationRef(target.method, target.path)
  return ops
    .filter((op) => !isInside(op))
    .map(({ path }) => `The user works on ${held} only; this operation targets ${path.join('/')}.`)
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
