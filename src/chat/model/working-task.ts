import { clipped } from '../../base/clipped'
import { isSameOperation, mentionedRefs, parseOperationRef } from '../../openapi/operation-ref'
import type { WorkingTask } from './chat-session'

let tasksMade = 0
const newTaskId = (now: number): string =>
  `task_${now.toString(36)}_${(++tasksMade).toString(36)}_${Math.random().toString(36).slice(2, 10)}`

export interface TaskQuestion {
  userMessage: string
  /** The message is about the API as a whole: see `detectGlobalIntent`. */
  globalIntent: boolean
  /** The operation that is selected beside the conversation. */
  selectedPath?: string
  workingTask?: WorkingTask
  specVersion?: number
  specFingerprint?: string
  /** Finds the document's own name of an operation: "GET /pets/{id}" for "GET /pets/1". */
  resolveRef?: (ref: string) => string | undefined
}

/**
 * What the assistant is busy with once the user has said this. Naming another operation moves a focused task there;
 * merely selecting one does not.
 */
export function resolveWorkingTask({
  userMessage,
  globalIntent,
  selectedPath,
  workingTask: current,
  specVersion,
  specFingerprint,
  resolveRef,
}: TaskQuestion): WorkingTask | undefined {
  const latest = {
    intent: clipped(userMessage.trim(), 500),
    ...(specVersion !== undefined && { baseSpecVersion: specVersion }),
    ...(specFingerprint !== undefined && { specFingerprint }),
  }
  const begin = (target?: string): WorkingTask => {
    const now = Date.now()
    return {
      id: newTaskId(now),
      type: target ? 'api-edit' : 'api-design',
      mode: target ? 'focused' : 'guided',
      status: 'planning',
      acceptedChanges: 0,
      rejectedChanges: 0,
      updatedAt: now,
      ...(target && { target }),
      ...latest,
    }
  }
  if (globalIntent) return begin()
  const [named] = mentionedRefs(userMessage)
  const mentioned = named && (resolveRef?.(named) ?? named)
  const target = mentioned ?? current?.target ?? selectedPath
  if (!current) return target ? begin(target) : undefined

  const isOther = mentioned && current.target && !isSameRef(mentioned, current.target)
  const isOtherMode = current.mode !== (target ? 'focused' : 'guided')
  if (current.type !== 'scenario-debug' && (isOther || isOtherMode)) return begin(target)
  return { ...current, ...(target && { target }), ...latest }
}

function isSameRef(one: string, other: string): boolean {
  const place = parseOperationRef(other)
  return place !== null && isSameOperation(parseOperationRef(one) ?? undefined, place)
}

export const markTaskProposed = (task: WorkingTask, now = Date.now()): WorkingTask => ({
  ...task,
  status: task.status === 'in_progress' ? 'in_progress' : 'proposed',
  updatedAt: now,
})

export const markTaskAccepted = (task: WorkingTask, now = Date.now()): WorkingTask => ({
  ...task,
  status: 'in_progress',
  acceptedChanges: (task.acceptedChanges ?? 0) + 1,
  updatedAt: now,
})

export const markTaskRejected = (task: WorkingTask, now = Date.now()): WorkingTask => ({
  ...task,
  rejectedChanges: (task.rejectedChanges ?? 0) + 1,
  updatedAt: now,
})
