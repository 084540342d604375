import { expect, test } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { Profiles } from './profiles'

test('a connection that is deleted twice takes no other with it', async () => {
  const profiles = new Profiles(hostForTests().folder)
  const save = (name: string) => profiles.save({ name, dialect: 'mysql' } as never)
  const [first, second] = [await save('first'), await save('second')]
  await profiles.remove(first.id)
  await profiles.remove(first.id)
  expect(await profiles.list()).toEqual([second])
})
