/*
 * Tries the cases on each chosen target and prints one report for each target. Several workers
 * draw from one queue, while the cases of a target run one after another. A target without its
 * tools is reported but does not make the result false.
 */
import { listTargets } from '../generate'
import { cases } from './cases'
import { runCommand } from './run-command'
import { toolchains } from './toolchains'
import { startTrial } from './trial'

const libraries = 'axios@^1.7 ofetch@^1.4 undici@^6 jquery@^3.7.1'
const atOnce = 4

/** Tries every target that this machine has the tools for, or those whose name holds the text. */
export async function trySamples(only: string, browserPath: string | undefined): Promise<boolean> {
  const trial = await startTrial(browserPath)
  try {
    // Has to finish before the first probe: Node programs and the browser's page look for
    // node_modules in the trial's folder.
    await runCommand(`npm install --no-save --no-audit --no-fund ${libraries}`, trial.folder)
    const waiting = listTargets()
      .map(({ language, client }) => `${language}/${client}`)
      // A message to read is no program.
      .filter((target) => target.includes(only) && target !== 'http/http1')
    let isSound = true
    const work = async () => {
      // Nothing is awaited between the look and the removal, so no two workers get the same
      // target. An empty queue gives undefined, which ends the loop.
      for (let target = waiting.shift(); target; target = waiting.shift()) {
        if (!(await trial.canRun(target))) {
          console.log(`- ${target}: the tools are not here`)
          continue
        }
        const problems: string[] = []
        for (const each of cases) {
          if (trial.refuses(target, each)) continue
          // A failure to run becomes a problem of this case, so the remaining ones are still
          // tried.
          const found = await trial.try(target, each).catch((error) => [String(error)])
          if (found.length > 0) problems.push(`  ${each.name}: ${found.join('\n    ')}`)
        }
        if (!toolchains[target]?.waits && !(await trial.listens(target)))
          problems.push('  it prints nothing of an answer without an end')
        isSound &&= problems.length === 0
        console.log([`${problems.length > 0 ? '✗' : '✓'} ${target}`, ...problems].join('\n'))
      }
    }
    await Promise.all(Array.from({ length: atOnce }, work))
    return isSound
  } finally {
    await trial.close()
  }
}
