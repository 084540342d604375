/*
 * Follows one document on the disk through edits, a broken state, its removal and its return.
 * After each step it checks what `Specification` reads, and for most also that the follower was
 * told once.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { Specification } from './specification'

test('an agent reads what its user has written by now, in the document and in the files beside it', async () => {
  // Only the interval is faked; the file work goes on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { folder } = hostForTests()
  const path = join(folder, 'api.yaml')
  const beside = join(folder, 'pet.yaml')
  const write = (schema: string) =>
    writeFileSync(
      path,
      `openapi: 3.1.0\ninfo: {title: Pets, version: '1'}\npaths: {}\ncomponents: {schemas: {Pet: ${schema}}}\n`,
    )
  write('{$ref: pet.yaml}')
  const specification = new Specification(path)
  const pet = async () => JSON.stringify((await specification.document()).components)
  // A first reading has to exist before `follow`, or the first look would already count as a
  // change.
  await pet()
  const onChange = vi.fn(async () => {})
  const stop = specification.follow(onChange)
  const told = async () => {
    // As long as one interval of `follow`.
    await vi.advanceTimersByTimeAsync(500)
    await vi.waitFor(() => expect(onChange).toHaveBeenCalledOnce())
    onChange.mockClear()
  }

  // The titles differ in length, so the size tells them apart even if the time of change is the
  // same.
  for (const title of ['Cat', 'Bigger cat']) {
    writeFileSync(beside, `title: ${title}\n`)
    await told()
    expect(await pet()).toContain(title)
  }
  // A directory of that name has a version but can't be read as a file.
  rmSync(beside)
  mkdirSync(beside)
  await told()
  expect(await pet(), 'what is beside it can not be read: the rest can').toContain('Pet')
  write('{title: ')
  await told()
  await expect(pet()).rejects.toThrow('Mend the file')
  // The text is still there for whoever has to mend it.
  expect(await specification.text()).toContain('{title: ')
  rmSync(path)
  await expect(pet()).rejects.toThrow('ENOENT')
  write("{type: string, example: {password: 'sw0rdfish77'}}")
  await told()
  expect(await pet()).toContain('string')
  expect((await specification.secrets()).foundIn('It is sw0rdfish77')).toHaveLength(1)
  stop()
  // The follower is silent after `stop`, yet the next question reads the new text: being up to
  // date does not depend on following.
  write('{title: Dog}')
  await vi.advanceTimersByTimeAsync(5000)
  expect([onChange.mock.calls, await pet()]).toEqual([[], expect.stringContaining('Dog')])
})
