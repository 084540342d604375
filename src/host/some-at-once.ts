/** How many files may be open: systems allow a few hundred. */
const atOnce = 16

/** Does the work for each item, some at a time. The first failure ends it, once nothing is under way any more. */
export async function eachOf<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<void>,
): Promise<void> {
  let next = 0
  let failure: { error: unknown } | undefined
  const goOn = async () => {
    while (next < items.length && !failure) {
      await work(items[next++]!).catch((error: unknown) => {
        failure ??= { error }
      })
    }
  }
  await Promise.all(Array.from({ length: Math.min(atOnce, items.length) }, goOn))
  if (failure) throw failure.error
}
