import { writeFileSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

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

setFlagsFromString('--expose-gc')
export const collectGarbage: () => void = runInNewContext('gc')

/** The most memory that the process held while `work` ran once, with the document and all else that it keeps. */
export async function peakMemory(work: () => unknown): Promise<string> {
  collectGarbage()
  try {
    // Linux forgets the peak of what ran before; elsewhere it counts too.
    writeFileSync('/proc/self/clear_refs', '5')
  } catch {}
  await work()
  return `peak memory ${Math.round(process.resourceUsage().maxRSS / 1024)} MB`
}
