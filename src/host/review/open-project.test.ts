/*
 * Opens a real project in a temporary folder, with the watcher replaced by a callback that the
 * test calls itself. That way a change can be reported at a chosen moment: in the middle of a
 * scan, and after the folder is gone.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { OpenProject } from './open-project'
import { projectOf } from './test/reviewed-project'

/** Tells that something may have changed. */
let tell = () => {}
vi.mock('./watch-project', () => ({
  ProjectWatcher: class {
    constructor(_root: string, _git: string, onBurst: () => void) {
      tell = onBurst
    }
    follow() {}
    close() {}
  },
}))

test('what changes while a project is read is told afterwards, and so is its end', async () => {
  const { root, write, commit } = projectOf({ 'a.ts': 'a\n' })
  commit()
  write('a.ts', 'b\n')
  const home = mkdtempSync(join(tmpdir(), 'korrindal-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const onChange = vi.fn()
  const project = await OpenProject.open(home, root, { program: '' }, onChange)
  onTestFinished(() => project.close())
  // Empty known versions stand for a page that has nothing yet.
  const scan = (onProgress = () => {}) =>
    project.scan({
      known: { files: '', symbols: '', changes: '' },
      signal: new AbortController().signal,
      onProgress,
    })
  await scan(() => {
    // All files have been read when the first changes are compared.
    write('a.ts', 'c\n')
    // The project is busy here, so this is only noted, and the look for changes follows when the
    // scan ends.
    tell()
  })
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledExactlyOnceWith(root))

  // Takes in the last text. Otherwise the project would still count as behind, and the next call
  // would say nothing about the missing folder.
  await scan()
  onChange.mockClear()
  rmSync(root, { recursive: true })
  tell()
  await vi.waitFor(() => expect(onChange).toHaveBeenCalled())
})
