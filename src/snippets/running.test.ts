/*
 * Starts one trial for the whole file, then has it try each listed target on the shared cases and
 * on an answer that does not end.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { cases } from './test/cases'
import { startTrial } from './test/trial'

// The tools of the others are not on every machine: `npm run try-samples` tries them.
const targets = ['node/fetch', 'shell/curl']

let trial: Awaited<ReturnType<typeof startTrial>>
beforeAll(async () => {
  trial = await startTrial()
})
afterAll(() => trial.close())

test.each(targets)('the programs of %s send what they are to send', async (target) => {
  expect(await trial.canRun(target)).toBe(true)
  // The case name stays beside its problems, so that a failed comparison shows which cases went
  // wrong.
  const problems = await Promise.all(cases.map(async (each) => [each.name, await trial.try(target, each)]))
  expect(problems.filter(([, found]) => found!.length > 0)).toEqual([])
})

test.each(targets)('the programs of %s print what arrives of an answer without an end', async (target) => {
  expect(await trial.listens(target)).toBe(true)
})
