/*
 * Writes empty files into fresh temporary folders and runs the real directory walk over them, so
 * that limits and folder rules are checked together.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { projectFiles } from './project-files'

test('of a project with too many files, the largest folders give way to the others', async () => {
  const root = mkdtempSync(join(tmpdir(), 'large-'))
  // With a limit of 10, the root's one file and both of `server` fit; `lib` gets the remaining 7,
  // 3 for `b` and 4 for `a`.
  const folders = { 'lib/a': 30, 'lib/b': 3, server: 2, '.': 1 }
  for (const [folder, count] of Object.entries(folders)) {
    mkdirSync(join(root, folder), { recursive: true })
    // Two digits throughout keep the order by name equal to that by number.
    for (let at = 10; at < 10 + count; at++) writeFileSync(join(root, folder, `${at}.ts`), '')
  }
  const { paths, leftOut } = await projectFiles(root, () => true, 10)
  expect([paths, leftOut]).toEqual([
    [
      '10.ts',
      ...[10, 11, 12, 13].map((at) => `lib/a/${at}.ts`),
      ...[10, 11, 12].map((at) => `lib/b/${at}.ts`),
    ].concat(['server/10.ts', 'server/11.ts']),
    'lib/a/14.ts',
  ])
})

test('a package that people call build is theirs, what tools build is not', async () => {
  const root = mkdtempSync(join(tmpdir(), 'built-'))
  // `build` counts as source only if Go, Rust or TypeScript other than `.d.ts` lies directly in
  // it; `dist` never does.
  const files = [
    'api/build/create.go',
    'build/app.js',
    'build/app.d.ts',
    'web/build/build.ts',
    'web/dist/app.ts',
  ]
  for (const path of files) {
    mkdirSync(join(root, path, '..'), { recursive: true })
    writeFileSync(join(root, path), '')
  }
  expect((await projectFiles(root, () => true)).paths).toEqual(['api/build/create.go', 'web/build/build.ts'])
})
