/*
 * Lays out a data folder as earlier releases wrote it and reads every kind of content back through
 * today's code: variables, model, database profile, conversation and record. The sealed texts are
 * fixed, so a change to the key file, the sealing, a file name or the shape of the JSON makes an
 * expectation fail. All files are written before the first reader or service is called.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { storedModel } from './ai/stored-model'
import { serveConversations } from './conversations/serve-conversations'
import { Profiles } from './database/profiles'
import { readRecord } from './record-place'
import { serveRecords } from './records/serve-records'
import { hostForTests } from './test/host-for-tests'
import { readVariables } from './variables/serve-variables'

/**
 * Goes into both `key.json` and `key-copy.json`, so the two agree.
 */
const key = '{"key":"YSBrZXkgb2YgYW4gZWFybGllciBpbnN0YWxsYXRpb24="}'
/** As released versions have written them. None of this may change, unless what reads it knows both. */
const files = {
  'key.json': key,
  'key-copy.json': key,
  'variables.sealed': 'v1.P9Kd+a06woEZfUS9mTaXpkiQoX8AGcs1Xj9mvkxZ9f84+dLtik9lwg==',
  'model.sealed':
    'v1.E6cQi3/ce9+WI0UCRLUKxaFg0Mcfp4SvaJU7J5EDX7N8eZYZY9FBirMxpdo/pcjRd0PTQpTz3XgUForHdYDjX93M3vjwPi+leM5YthYpuL1gXv7lYg==',
  'databases.json':
    '{"version":1,"profiles":[{"id":"1","name":"Shop","dialect":"mysql","host":"db","password":{"sealed":"v1.QKX83l5piEyOQte88wVk36rYyrgXFJgjBWGp3xo="}}]}',
  'conversations/index.json':
    '{"shop":{"sealedTitle":"v1.8UVL8xDYkQaVJG/NuSo1X3C0D6g/CL0+0zP4XqPYCvn/pQkZaA==","file":"1b2956f9.sealed"}}',
  'conversations/1b2956f9.sealed':
    'v1.LpzkJOWRaZzm5DlC9ldMKSGl63YOrYPQyQoWAqvca02hxobUZAhcOHDE+tHEqK0ZRx0R806z6vr+/d8pdMgwT0XpkZoVaGblKaPB7QTnf3D8eNXvR5mJi+sLHhkACCOPQ6koz7bqA11qVhcLUDMMx2LX/mw=',
  'records/8d9001d32c6a703d95921a77115050f3/request.c07488975cddccdd1de2c577ea347873':
    'v1.UcJn9TFFQohVL44uLfZdpqdYFNkJEcSr8YCcKQR/1KaIiPCsL3mcDL6b5K3FQnf6QZMdQ4tGYxL+WqgdPDx7VWOHVvAUMS5NvJMANCWjR3jYRk08vBESJSy4Ac2rfv2bdx69xERre8w=',
}

test('after an update everything is there that the version before has kept', async () => {
  const { host, folder, ask } = hostForTests()
  for (const [name, text] of Object.entries(files)) {
    // Names such as `conversations/index.json` hold folders, and `writeFileSync` creates none.
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  expect(await readVariables(folder)).toBe('{"state":{}}')
  expect(await storedModel(folder).read()).toEqual({ address: 'http://127.0.0.1:1/v1', model: 'm', key: 'k' })
  // The file holds the password as an object with `sealed`; the profile must give it back as plain
  // text.
  expect(await new Profiles(folder).find('1')).toMatchObject({ name: 'Shop', password: 'p' })

  serveConversations(host)
  expect(await ask('chat-sessions:titles')).toMatchObject({ titles: { shop: 'Add a pet' } })
  // The title came from the index alone. The messages lie in the file that the index names for
  // `shop`, so this goes one step further.
  expect(await ask('chat-sessions:read-session', { id: 'shop' })).toMatchObject({
    session: { messages: [{ content: 'Add a pet' }] },
  })

  serveRecords(host)
  // This key is not legible in the path of its file, which shows only `request.` and hex digits;
  // so the full key in the answer has to come from elsewhere than the path.
  const request = { key: 'shop/request/GET /pets', value: { note: 'mine' } }
  expect(await ask('records:read', { kinds: ['request'] })).toMatchObject({ records: [request], unread: 0 })
  // Programs that only look find it by its name alone.
  expect(await readRecord(folder, request.key)).toEqual(request.value)
})
