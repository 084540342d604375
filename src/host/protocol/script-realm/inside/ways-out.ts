import { ask } from './ask'

/**
 * Another version of Node may call functions of its own where today's call ours. Then no script may run at all. Errors
 * show it: the one that is thrown when a stack is to be written and none is left, and that of an import.
 */
export function tryWaysOut(): void {
  const strange: unknown[] = []
  const judge = (error: unknown) => {
    if (!(error instanceof Error)) strange.push(error)
  }
  let tries = 20
  const fillStack = () => {
    try {
      fillStack()
    } catch (error) {
      judge(error)
    }
    if (tries-- <= 0) return
    try {
      void new Error().stack
    } catch (error) {
      judge(error)
    }
  }
  fillStack()
  // As a text, so that the bundler leaves it alone.
  const load = new Function("return import('node:fs')") as () => Promise<unknown>
  load()
    .then((module) => strange.push(module), judge)
    .then(() => strange.length > 0 && ask('leaks', ''))
}
