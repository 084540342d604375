/*
 * Lets three tools judge the same document twice, against a server that keeps it and against one
 * whose answers to the cases break it, and demands that they agree operation by operation. The
 * document is on disk as well as in memory, since one tool is given its path and the others the
 * object.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { withFilesBeside } from '../files-beside'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { judged } from './test/judged'
import { otherFiles, shop, shopDocument } from './test/shop-of-faults'

const engine = useEngine()

test('fifty faults are faults to all three judges, and a server without any has none, also the second time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  // The name `api.json` is fixed: the references in `paths.json` lead back to it.
  for (const [name, content] of Object.entries({ ...otherFiles, 'api.json': shopDocument }))
    writeFileSync(join(folder, name), JSON.stringify(content))
  const path = join(folder, 'api.json')
  const document = await withFilesBeside(shopDocument as unknown as OpenApiDocument, path)
  const right = shop(false)
  const rightUrl = await serve(right.listener)
  const wrongUrl = await serve(shop(true).listener)

  // The servers stay the same, so the second turn meets used keys and higher ids.
  for (const turn of ['first', 'second']) {
    const { specprobe, agents, scenario } = await judged(engine, path, document, rightUrl)
    // As a set, so that a single other verdict is enough to fail.
    expect(new Set(Object.values(specprobe)), turn).toEqual(new Set(['passed']))
    expect(agents, turn).toEqual(specprobe)
    expect(scenario, turn).toEqual(specprobe)
    // Each has deleted its own pet, and nobody else's.
    expect([...right.pets.keys()]).toEqual([1])

    const faults = await judged(engine, path, document, wrongUrl)
    // The faulty shop answers a POST as documented, so no fault is expected there.
    const verdicts = Object.entries(faults.specprobe).filter(([ref]) => ref.startsWith('GET'))
    // Without this, an empty list would pass the next check.
    expect(verdicts.length).toBeGreaterThan(50)
    expect(verdicts.filter(([, verdict]) => !['failed', 'refused'].includes(verdict))).toEqual([])
    expect(faults.agents, turn).toEqual(faults.specprobe)
    expect(faults.scenario, turn).toEqual(faults.specprobe)
  }
})
