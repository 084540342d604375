/*
 * Checks how paths become modules, how files are given their signals, how modules are laid out and
 * how the file tree is sorted. The file and module tests share one small project and the import
 * graph built from it, so a file added for one test can change what the other expects. The tree
 * test brings its own paths.
 */
import { expect, test } from 'vitest'
import { buildImportGraph } from '../model/import-graph'
import { entry, snapshotOf } from '../model/test/records'
import { buildFileTree } from '../project/file-tree'
import { fileSignals, structureFilters } from './file-signals'
import { aroundModule, moduleMap, placeModules } from './module-layout'
import { changeModuleOf, structureModuleOf } from './modules'

// The file name is dropped and the leading folders are kept: two for a change and one for the
// whole project, each with one more below `src`. Fewer folders are taken as they are, and none at
// all gives `/`.
test.each([
  ['go.mod', '/', '/'],
  ['src/app.go', 'src', 'src'],
  ['src/api/users/list.go', 'src/api/users', 'src/api'],
  ['src/a/b/c/d.go', 'src/a/b', 'src/a'],
  ['lib/db/pool.go', 'lib/db', 'lib'],
])('%s belongs to %s, and in the whole project to %s', (path, changed, structure) => {
  expect([changeModuleOf(path), structureModuleOf(path)]).toEqual([changed, structure])
})

/**
 * The length matters: two files with these 80 characters are expected as duplicates, even with
 * other white space around them, while the 79 that `three.ts` and `four.ts` share are not.
 */
const text = 'x'.repeat(80)
const project = snapshotOf(
  {
    'src/a/one.ts': text,
    'src/b/two.ts': ` ${text}\n`,
    'src/b/three.ts': text.slice(1),
    'src/c/four.ts': text.slice(1),
    'src/c/notes.orig': '',
    'build/tmp/x.py': '1',
    'template/x.py': '2',
  },
  {
    'src/a/one.ts': entry(),
    'src/b/two.ts': entry({ imports: ['../a/one'] }),
    'src/b/three.ts': entry({ imports: ['../a/one', '../c/four'] }),
    'src/c/four.ts': entry({ imports: ['../a/one'] }),
  },
)
const graph = buildImportGraph(project.symbolMap)

test('files that deserve a look are told by their place, their name and their text', () => {
  const files = fileSignals(project, graph)
  const pathsOf = (name: keyof typeof structureFilters) =>
    files.filter(structureFilters[name]).map(({ path }) => path)
  expect(files[0]!.path).toBe('src/a/one.ts')
  expect(pathsOf('coreCandidate')).toEqual(['src/a/one.ts'])
  expect(pathsOf('temporaryCandidate')).toEqual(['build/tmp/x.py', 'src/c/notes.orig'])
  expect(pathsOf('duplicateCandidate')).toEqual(['src/a/one.ts', 'src/b/two.ts'])
})

test('a module stands between those that need it and those that it needs', () => {
  const all = moduleMap(Object.keys(project.symbolMap.files), graph)
  // Two files of `src/b` and one of `src/c` import `one.ts`, which makes three.
  expect(all.nodes[0]).toEqual({ id: 'src/a', count: 1, incoming: 3, outgoing: 0 })
  expect(all.edges).toContainEqual({ source: 'src/b', target: 'src/a', count: 2 })
  // Only the edges that touch `src/c` stay, so the one from `src/b` to `src/a` is gone. The
  // columns then start at 0, 298 and 596: a box of 150, its gap of 28 and 120 for the arrows each
  // time.
  const near = aroundModule(all, 'src/c')
  const places = placeModules(near, 'src/c')
  const left = (id: string) => places.get(id)!.x
  expect(left('src/b')).toBeLessThan(left('src/c'))
  expect(left('src/c')).toBeLessThan(left('src/a'))
})

test('the tree lists folders first, and names as people sort them', () => {
  // The doubled and leading slashes leave no empty folder in the ids, and the empty path gives no
  // entry.
  const paths = ['c.txt', 'a.txt', 'B.txt', 'z/y/x.ts', '/z//ä.ts', '']
  const [folder, ...files] = buildFileTree(paths.map((path) => ({ path })))
  expect(files.map(({ name }) => name)).toEqual(['a.txt', 'B.txt', 'c.txt'])
  expect(folder!.children!.map(({ id }) => id)).toEqual(['z/y', 'z/ä.ts'])
})
