// Functions that Node calls from wherever it is, in place of its own. They are handed objects of both realms: what
// they use was taken before any script could change it, and nothing of what is Node's gets any further than this.
import { reportLater, takeBack } from './rejections'

const { apply, getPrototypeOf } = Reflect
const ownGlobal = globalThis
const OwnPromise = Promise
const ownPromises = Promise.prototype
const errorText = Error.prototype.toString
const frameText = textOfFrames()

/** The method that no script ever sees: places in the stack would tell it more than texts. */
function textOfFrames(): () => string {
  let found!: () => string
  Error.prepareStackTrace = (_, [frame]) => {
    found = frame!.toString
  }
  void new Error().stack
  Reflect.deleteProperty(Error, 'prepareStackTrace')
  return found
}

export function writeStack(global: unknown, error: unknown, frames: readonly unknown[]): string {
  if (global !== ownGlobal) return ''
  let text = apply(errorText, error, [])
  try {
    for (let at = 0; at < frames.length; at++) text += `\n    at ${apply(frameText, frames[at], [])}`
  } catch {
    // The stack is full: what has been written is enough.
  }
  return text
}

/** There is nothing to import. */
export const refuseImport = () =>
  new OwnPromise<never>((_, reject) => reject(new TypeError('Scripts can’t import modules. Use require.')))

/** Node's numbers for what may happen to a promise that fails. */
const hasNoHandler = 0
const gotHandler = 1

export function noticeRejection(kind: number, promise: object, reason: unknown): void {
  if (!isOwn(promise)) return
  if (kind === hasNoHandler) reportLater(promise, reason)
  if (kind === gotHandler) takeBack(promise)
}

function isOwn(promise: object): boolean {
  for (let above = getPrototypeOf(promise); above; above = getPrototypeOf(above))
    if (above === ownPromises) return true
  return false
}
