/*
 * Checks how connection profiles are kept in `databases.json`: saving, renaming and removing them,
 * and what happens to their passwords. Some steps go through the served requests and others
 * through a `Profiles` object on the same folder, so both must agree on what is on the disk. The
 * file is also damaged on purpose to see that nothing else is lost.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { Profiles } from './profiles'
import { serveDatabase } from './serve-database'

test('a connection that is deleted twice takes no other with it', async () => {
  const profiles = new Profiles(hostForTests().folder)
  const save = (name: string) => profiles.save({ name, dialect: 'mysql' } as never)
  const [first, second] = [await save('first'), await save('second')]
  await profiles.remove(first.id)
  // The id is gone by now, and the second removal must find nothing; it must not fall back on some
  // other entry.
  await profiles.remove(first.id)
  expect(await profiles.list()).toEqual([second])
})

test('a password is kept until another is typed, sealed on the disk and known as a secret', async () => {
  const { host, folder, ask } = hostForTests()
  serveDatabase(host)
  const profile = { name: 'Shop', dialect: 'mysql', host: 'db.test', user: 'ana' } as const
  const save = async (more: object) =>
    (await ask('database:profiles:save', { profile: { ...profile, ...more } as never })).profile!
  // The answer is compared as a whole, so a password in any form among its fields would fail here.
  const { id, ...saved } = await save({ password: 'Tr0ub4dor&3' })
  expect(saved, 'nobody gets it back').toEqual(profile)
  await save({ name: 'Without one' })
  const profiles = new Profiles(folder)
  // No password is given, which means that the stored one stays; an edit of the name must not
  // clear it.
  await save({ id, name: 'Renamed' })
  expect(await profiles.find(id)).toMatchObject({ name: 'Renamed', password: 'Tr0ub4dor&3' })
  expect(await host.secrets()).toEqual(['Tr0ub4dor&3'])
  expect(readFileSync(join(folder, 'databases.json'), 'utf8')).not.toContain('Tr0ub')
  const spoilt = await save({ name: 'Spoilt', password: 'nobody reads it' })
  const stored = JSON.parse(readFileSync(join(folder, 'databases.json'), 'utf8'))
  // The sealed password is replaced by one that cannot be opened. Its profile then yields no
  // secret, but the others must still be reported.
  stored.profiles.find((each: { id: string }) => each.id === spoilt.id).password.sealed = 'v1.AAAA'
  writeFileSync(join(folder, 'databases.json'), JSON.stringify(stored))
  expect(await host.secrets(), 'the others are secrets all the same').toEqual(['Tr0ub4dor&3'])
  await save({ id, password: 'changed since' })
  expect((await profiles.find(id)).password).toBe('changed since')

  await profiles.remove(id)
  await expect(profiles.find(id)).rejects.toThrow('no longer there')
  // Saving under an id that was removed must fail; a new entry would come back without its
  // password.
  await expect(profiles.save({ ...profile, id }), 'it does not come back without one').rejects.toThrow(
    'deleted meanwhile',
  )

  // One text is broken JSON, the other is valid but has no profiles. Saving must fail for both and
  // leave the file as it was, since writing a fresh list would wipe what could still be rescued.
  for (const damaged of ['{"profiles', '{}']) {
    writeFileSync(join(folder, 'databases.json'), damaged)
    await expect(profiles.save(profile as never), 'what is damaged is not written over').rejects.toThrow()
    expect(readFileSync(join(folder, 'databases.json'), 'utf8')).toBe(damaged)
  }
})
