/*
 * Checks how an import specifier becomes a path, and what follows from it: the graph of who
 * imports whom, the reach of a change, and the text of a symbol map. The maps are small and built
 * with `entry`.
 */
import { expect, test } from 'vitest'
import { buildImportGraph, dependentsClosure, neighbourPaths, resolveImportPath } from './import-graph'
import { symbolMapText } from './symbol-map-text'
import { entry } from './test/records'

// All rows are seen from `src/app.ts`. Of a file and a folder's index, the one listed first wins,
// but `./users.js` prefers `.ts` to `.tsx` in any order. `..` ends as an empty path, which
// `index.js` answers to.
test.each([
  ['react', ['react.ts'], undefined],
  ['./users', ['src/users.ts'], 'src/users.ts'],
  ['./users.js', ['src/users.tsx', 'src/users.ts'], 'src/users.ts'],
  ['./users.mjs', ['src/users.mjs', 'src/users.ts'], 'src/users.mjs'],
  ['./users', ['src/users/index.ts', 'src/users.ts'], 'src/users/index.ts'],
  ['./users', ['src/users.ts', 'src/users/index.ts'], 'src/users.ts'],
  ['..', ['index.js'], 'index.js'],
  ['../../../../lib/a', ['lib/a.ts'], 'lib/a.ts'],
  ['./gone', ['src/other.ts'], undefined],
])('%s among %j', (specifier, known, found) => {
  expect(resolveImportPath(specifier, 'src/app.ts', known)).toBe(found)
})

test('who imports whom, and how far a change reaches', () => {
  const files = {
    'a.ts': entry({ imports: ['./a', 'react'] }),
    'b.ts': entry({ imports: ['./a', './a.js'] }),
    'c.ts': entry({ imports: ['./b'] }),
    'd.ts': entry(),
  }
  // A file's import of itself and a package leave no edge, and two specifiers for one file leave a
  // single one.
  const graph = buildImportGraph({ files })
  expect(graph).toEqual({
    dependencies: { 'a.ts': [], 'b.ts': ['a.ts'], 'c.ts': ['b.ts'], 'd.ts': [] },
    dependents: { 'a.ts': ['b.ts'], 'b.ts': ['c.ts'], 'c.ts': [], 'd.ts': [] },
  })
  const all = ['d.ts', 'c.ts', 'b.ts', 'a.ts']
  // The answer follows the order of `all`, and a changed path that is not in it drops out.
  expect(dependentsClosure(all, ['a.ts', 'gone.ts'], graph)).toEqual(['c.ts', 'b.ts', 'a.ts'])
  expect(dependentsClosure(all, [], graph)).toEqual(all)
  expect(neighbourPaths(graph, ['b.ts'])).toEqual(['b.ts', 'a.ts', 'c.ts'])
})

test('who imports a package of Go needs those of its files that define what is used', () => {
  const define = (name: string) => entry({ symbols: [{ name, line: 1 }] })
  const files = {
    'db/a.go': define('Open'),
    'db/b.go': define('Query'),
    'db/b_test.go': define('Query'),
    'main.go': entry({
      imports: ['./db/a.go'],
      bindings: [{ local: 'db', imported: '*', specifier: './db/a.go' }],
      references: [{ name: 'db.Query', line: 3, endLine: 3, column: 0 }],
    }),
  }
  // Without its local name `db.Query` is `Query`, which b.go defines; test files don't count as
  // part of the folder.
  expect(buildImportGraph({ files }).dependents).toEqual({
    'db/a.go': [],
    'db/b.go': ['main.go'],
    'db/b_test.go': [],
    'main.go': [],
  })
})

test('of a project that is too large for its text, the small files still fit', () => {
  const symbols = (...names: string[]) => entry({ symbols: names.map((name) => ({ name, line: 1 })) })
  const files = { 'b.ts': symbols('aLongNameThatNeedsRoom'), 'a.ts': symbols('x'), 'c.ts': symbols('y') }
  // Both small entries take 25 of the 30 characters, and the focused path comes first.
  expect(symbolMapText({ files }, { budgetChars: 30, focusPaths: ['c.ts'] })).toEqual({
    text: '# c.ts\n  - y\n# a.ts\n  - x',
    truncated: 1,
  })
  expect(symbolMapText({ files }, { scopePaths: ['a.ts', 'gone.ts'] }).text).toBe('# a.ts\n  - x')
})
