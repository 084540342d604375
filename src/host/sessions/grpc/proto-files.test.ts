/*
 * Checks readProtoFiles against files that are really written to disk. The tests cover which
 * folder wins for an import, what happens when one is missing, and the limit on a source's size.
 */
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { hostForTests } from '../../test/host-for-tests'
import { linkFiles } from './link-files'
import { readProtoFiles } from './proto-files'

function write(files: Record<string, string>): string {
  const { folder } = hostForTests()
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), `syntax = "proto3"; ${text}`)
  }
  return folder
}
const shop = (more = '') => `import "pet.proto"; ${more} service Shop { rpc Get (Pet) returns (Pet); }`

test('a service comes with all that its imports need, from the folders that its user has chosen first', async () => {
  const folder = write({
    'own/shop.proto': shop(),
    'own/pet.proto': 'message Pet { string old = 1; }',
    'shared/pet.proto': 'import "tag.proto"; message Pet { Tag tag = 1; }',
    'shared/tag.proto': 'message Tag { string name = 1; }',
  })
  const { filesOf, services } = await readProtoFiles(
    [join(folder, 'own/shop.proto')],
    [join(folder, 'shared')],
  )
  expect(services).toEqual(['Shop'])
  // Linking throws on an undefined type, so this also proves that tag.proto came along through
  // pet.proto.
  const pet = linkFiles(await filesOf('Shop')).getMessage('Pet')!
  // The field is tag, not old: the include folder wins over the file beside the importer.
  expect(pet.fields.map(({ name }) => name)).toEqual(['tag'])
})

test('an import that is no definition is refused before it is read, and a missing one is told', async () => {
  // This pet.proto defines no Pet, which goes unnoticed because reading does not link.
  const folder = write({ 'shop.proto': shop('import "options.proto";'), 'pet.proto': '' })
  const read = () => readProtoFiles([join(folder, 'shop.proto')], [])
  expect((await read()).notes).toEqual([expect.stringContaining('"options.proto"')])
  // Grows the file to 16,777,217 bytes, one more than the largest source allowed.
  truncateSync(join(folder, 'pet.proto'), 2 ** 24 + 1)
  await expect(read()).rejects.toThrow('pet.proto is not a valid Protobuf definition.')
})
