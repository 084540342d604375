import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { projectFiles } from '../source-code/project-files'
import { builtReader } from '../source-code/test/built-reader'
import { askReader } from './ask-reader'

const root = mkdtempSync(join(tmpdir(), 'project-'))
let program = ''

beforeAll(async () => {
  program = await builtReader()
  mkdirSync(join(root, 'src/made'), { recursive: true })
  writeFileSync(join(root, 'src/a.ts'), "import { b } from './b'\nexport const a = b()\n")
  writeFileSync(join(root, 'src/b.py'), 'def b(): pass\n')
  writeFileSync(join(root, 'src/made/c.ts'), 'export const c = 1\n')
  writeFileSync(join(root, 'large.ts'), 'a()\n'.repeat(500_000))
  writeFileSync(join(root, '.gitignore'), 'made/\n')
  symlinkSync(root, join(root, 'src/again'))
})

test('a process of its own reads the files of a project, and ends with the signal', async () => {
  const { paths, tooLarge } = await projectFiles(root, (path) => /\.(?:ts|py)$/.test(path))
  expect([paths, tooLarge]).toEqual([['src/a.ts', 'src/b.py'], ['large.ts']])
  const outlines = await askReader('outlines', { root, paths: [...paths, 'gone.ts'] }, { program })
  expect(Object.keys(outlines)).toEqual(paths)
  expect(outlines['src/a.ts']!.imports).toEqual(['./b'])

  const stop = new AbortController()
  const stopped = askReader('outlines', { root, paths }, { program, signal: stop.signal })
  stop.abort()
  await expect(stopped).rejects.toThrow('Stopped.')
  await expect(askReader('outlines', { root, paths }, { program, patienceMs: 1 })).rejects.toThrow('too long')
})
