/*
 * Stages two races by slipping a write of somebody else in just before the code under test acts.
 * Both calls must reject, and both files must still hold the other's text at the end.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { isThere } from '../read-if-there'
import { hostForTests } from '../test/host-for-tests'
import { writeUserFile } from '../write-user-file'
import { replaceText } from './replace-text'
import { projectOf } from './test/reviewed-project'
import { writeDrafts } from './write-drafts'

vi.mock('../read-if-there', { spy: true })
vi.mock('../write-user-file', { spy: true })

test('what somebody writes in the moment of a repair, or of a new test, is left alone', async () => {
  const { folder } = hostForTests()
  const { root } = projectOf({ 'a.ts': 'broken\n' })
  const [repaired, made] = [join(root, 'a.ts'), join(root, 'a.test.ts')]
  vi.mocked(writeUserFile).mockImplementationOnce((...order) => {
    writeFileSync(repaired, 'theirs\n')
    return writeUserFile(...order)
  })
  const repair = replaceText(folder, root, { path: 'a.ts', from: 'broken\n', to: 'whole\n' })
  await expect(repair).rejects.toThrow('has changed')

  // Answers false although the file has just come to be, so only the write itself can still
  // refuse.
  vi.mocked(isThere).mockImplementationOnce(async () => {
    writeFileSync(made, 'theirs\n')
    return false
  })
  await expect(writeDrafts(root, [{ path: 'a.test.ts', content: 'ours\n' }] as never)).rejects.toThrow()
  expect([repaired, made].map((path) => readFileSync(path, 'utf8'))).toEqual(['theirs\n', 'theirs\n'])
})
