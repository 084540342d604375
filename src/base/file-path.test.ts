/*
 * Takes each path there and back: `pathBeside` shortens it as seen from the file, and `wholePath`
 * must restore it, also across drives.
 */
import { expect, test } from 'vitest'
import { pathBeside, wholePath } from './file-path'

test.each([
  ['/home/ann/shop/api.yaml', '/home/ann/shop/protos/shop.proto', 'protos/shop.proto'],
  ['/home/ann/shop/api.yaml', '/home/ann/shop', '.'],
  ['/home/ann/shop/docs/api.yaml', '/home/ann/shop/shop.proto', '../shop.proto'],
  ['C:\\shop\\api.yaml', 'C:\\shop\\protos\\shop.proto', 'protos/shop.proto'],
  ['C:\\shop\\api.yaml', 'D:\\protos\\shop.proto', 'D:\\protos\\shop.proto'],
])('from %s, %s is %s', (file, path, beside) => {
  expect(pathBeside(file, path)).toBe(beside)
  // The short form has forward slashes; a backslash in `file` is what brings them back as
  // backslashes.
  expect(wholePath(file, beside)).toBe(path)
})
