/*
 * Checks on a real folder that `ProjectWatcher` calls back once for new folders and once more for
 * a file that is written into them later.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ProjectWatcher } from './watch-project'

test('a file is heard of that comes into a new folder long after that was made', async () => {
  const root = mkdtempSync(join(tmpdir(), 'korrindal-watched-'))
  const onBurst = vi.fn()
  const watcher = new ProjectWatcher(root, undefined, onBurst)
  onTestFinished(() => {
    watcher.close()
    rmSync(root, { recursive: true })
  })
  const withFiles = new Set([''])
  watcher.follow(withFiles)
  mkdirSync(join(root, 'src/deep'), { recursive: true })
  await vi.waitFor(() => expect(onBurst).toHaveBeenCalledTimes(1), 10_000)
  // The set still doesn't name the new folders. Where folders are watched one by one, their
  // watchers survive this call only because they are hollow.
  watcher.follow(withFiles)
  writeFileSync(join(root, 'src/deep/a.ts'), '')
  await vi.waitFor(() => expect(onBurst).toHaveBeenCalledTimes(2), 10_000)
})
