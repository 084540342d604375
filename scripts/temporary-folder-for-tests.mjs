import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * One folder for all that a run of the tests leaves behind. Test processes may be ended before they tidy up,
 * and browsers that were killed never do.
 */
export default function setup() {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-tests-'))
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
}
