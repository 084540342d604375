/** Work that may pause wherever it yields. */
export type Steps<Result> = Generator<undefined, Result, undefined>

/** Keeps every frame in time, also those in which something else happens. */
const stepMs = 12

/** Like `map` of an array, with a pause after each item. */
export function* mapInSteps<Item, Result>(
  items: Iterable<Item>,
  change: (item: Item) => Result,
): Steps<Result[]> {
  const results: Result[] = []
  for (const item of items) {
    results.push(change(item))
    yield
  }
  return results
}

/** For who can't wait. */
export function atOnce<Result>(work: Steps<Result>): Result {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
  }
}

/** For the page, where long work must leave room for keys and frames. */
export async function inSteps<Result>(work: Steps<Result>): Promise<Result> {
  for (;;) {
    const end = performance.now() + stepMs
    while (performance.now() < end) {
      const { done, value } = work.next()
      if (done) return value
    }
    await nextTurn()
  }
}

/**
 * For what nobody waits for: takes the turns that all other work leaves over, and ends early, with nothing, once it is
 * not wanted any more.
 */
export async function inQuiet<Result>(
  work: Steps<Result>,
  isWanted = () => true,
): Promise<Result | undefined> {
  for (;;) {
    await quietTurn()
    const end = performance.now() + stepMs
    while (performance.now() < end) {
      if (!isWanted()) return undefined
      const { done, value } = work.next()
      if (done) return value
    }
  }
}

/** Only newer browsers know what can wait. */
const { scheduler } = globalThis as {
  scheduler?: { postTask(run: () => void, options: { priority: 'background' }): Promise<void> }
}
const quietTurn = () => scheduler?.postTask(() => {}, { priority: 'background' }) ?? nextTurn()

/** Other work of the page comes between. No timer: while a page is hidden its timers run once a second. */
export const nextTurn = () =>
  new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    const onmessage = () => {
      port1.close()
      resolve()
    }
    Object.assign(port1, { onmessage })
    port2.postMessage(null)
  })
