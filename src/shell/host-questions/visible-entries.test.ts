/*
 * Pins down how paths with either separator are taken apart and joined, and which entries are
 * listed in which order.
 */
import { expect, test } from 'vitest'
import { ancestors, isAbsolute, joinPath, parentPath, visibleEntries } from './visible-entries'

test('folders are found on every system, and only files that are wanted', () => {
  const paths = (path: string) => ancestors(path).map((each) => each.path)
  expect(paths('/home/ann')).toEqual(['/', '/home', '/home/ann'])
  expect(paths('C:\\Users\\ann')).toEqual(['C:\\', 'C:\\Users', 'C:\\Users\\ann'])
  // A share counts as a disk: server and share form the root together, so the server alone is no
  // step.
  expect(paths('\\\\nas\\team\\apis')).toEqual(['\\\\nas\\team\\', '\\\\nas\\team\\apis'])
  expect(['/', 'C:\\', '/home', 'C:\\Users'].map((folder) => joinPath(folder, 'a'))).toEqual([
    '/a',
    'C:\\a',
    '/home/a',
    'C:\\Users\\a',
  ])
  expect(['/a', 'c:/a', '\\\\nas', 'a/b', '~/a'].map(isAbsolute)).toEqual([true, true, true, false, false])
  expect([parentPath('/home/a'), parentPath('C:\\a'), parentPath('a')]).toEqual(['/home/', 'C:\\', undefined])

  const entry = (name: string, folder = false) => ({ name, path: name, folder, sizeBytes: 0, modifiedAt: 0 })
  const entries = [entry('b10.YAML'), entry('b9.yaml'), entry('c.txt'), entry('a', true)]
  const names = (wanted: string[] | 'folders-only') => visibleEntries(entries, wanted).map(({ name }) => name)
  // Endings are compared in lower case, so YAML matches yaml, and digits compare as numbers, which
  // puts 9 before 10.
  expect(names(['yaml'])).toEqual(['a', 'b9.yaml', 'b10.YAML'])
  expect([names([]).length, names('folders-only')]).toEqual([4, ['a']])
})
