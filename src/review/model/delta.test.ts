/*
 * Joins a writer and a reader in memory and drops one answer between them, to see the reader
 * refuse what builds on it.
 */
import { expect, test } from 'vitest'
import { DeltaReader, DeltaWriter } from './delta'

test('after an answer that never arrived the next one is whole', async () => {
  const writer = new DeltaWriter<string>()
  const reader = new DeltaReader<string>(async (name) => writer.take(name)!)
  const answer = (files: Record<string, string>) =>
    writer.write(
      new Map(Object.entries(files).map(([path, text]) => [path, { version: text, value: () => text }])),
      reader.state,
    )
  await reader.read(await answer({ a: '1', b: '1' }))
  const lost = await answer({ a: '2', b: '1', c: '1' })
  const onIt = await writer.write(new Map(), lost.state)
  await expect(reader.read(onIt)).rejects.toThrow('did not arrive')
  // The reader still names its first state, which the writer has left, so everything is sent anew
  // and b vanishes without being listed as gone.
  expect(Object.fromEntries(await reader.read(await answer({ a: '2', c: '1' })))).toEqual({ a: '2', c: '1' })
  const small = await answer({ a: '2', c: '2' })
  expect(small.pieces).toEqual(['[["c","2"]]'])
  expect(Object.fromEntries(await reader.read(small))).toEqual({ a: '2', c: '2' })
})
