/** One row of `npm run bench`. A ratio says the same on every machine; milliseconds do not. */
export interface Figure {
  name: string
  ms: number
  /** Against the baseline that the same run measured. */
  ratio?: number
  note?: string
}

/** Runs `work` a few times and answers the median in milliseconds. */
export async function median(work: () => unknown, rounds = 5): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)]!
}
