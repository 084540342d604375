// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { crashingDatabase } from '../test/crashing-database'
import { browserRecords } from './browser-records'
import { moveLocalStorage } from './move-local-storage'

const quick = { id: 'q', documentId: 'd1', title: 'Mine' }
const old = {
  'korrindal.scratch.v1': {
    state: { byDocument: { d1: [quick] }, drafts: { d1: [{ ...quick, id: 'r', saved: false }] } },
    version: 3,
  },
  'korrindal.debug.v1:["d1","/a:b","GET"]': { summary: 'List' },
  // The first versions held more than may lie anywhere.
  'korrindal.auth:d1:/a:b:get': { type: 'basic', username: 'ann', password: 's3cret' },
  'korrindal.auth:d1:sign-in:key': { type: 'bearer' },
  'korrindal.auth:scratch:scratch:q': { type: 'digest' },
  'korrindal:data-model-designs:v1': {
    state: { designs: { 'd1:mysql': { autoUpdate: true } }, unreadable: { 'd2:sqlite': 'odd' } },
    version: 1,
  },
  'korrindal.cloud.documents': { d1: { documentId: 'x' } },
  'korrindal.chat.sessions.v1': { 'd1:chat:1': { messages: [] } },
  'korrindal.conversations.v1': {
    state: { documents: { d1: { ids: ['d1', 'd1:chat:1'], active: 'd1' } } },
    version: 0,
  },
}

test('what lay in local storage moves to records, also after an interruption, and all else stays', async () => {
  const { entries, connect } = crashingDatabase()
  const records = browserRecords(connect().database)
  localStorage.setItem('theme', 'dark')
  const fill = () => {
    for (const [key, value] of Object.entries(old)) localStorage.setItem(key, JSON.stringify(value))
  }
  fill()
  const refusing = { ...records, bring: () => Promise.reject(new Error('The disk is full')) }
  await expect(moveLocalStorage(localStorage, refusing)).rejects.toThrow('full')
  expect(localStorage).toHaveLength(10)

  for (let run = 0; run < 2; run++) {
    fill()
    await moveLocalStorage(localStorage, records)
    expect({ ...localStorage }).toEqual({ theme: 'dark' })
    expect(Object.fromEntries(entries)).toEqual({
      'd1/quick/q': { ...quick, saved: true },
      'd1/quick/r': { ...quick, id: 'r', saved: false },
      'd1/request/GET /a:b': { summary: 'List' },
      'd1/auth//a:b:get': { type: 'basic', username: 'ann' },
      'd1/auth/sign-in:key': { type: 'bearer' },
      'd1/auth/scratch:q': { type: 'digest' },
      'd1/design/mysql': { autoUpdate: false },
      'd2/design/sqlite': 'odd',
      'd1/published': { documentId: 'x' },
      'd1/conversation/d1:chat:1': { messages: [] },
      'd1/conversations': { ids: ['d1', 'd1:chat:1'], active: 'd1' },
    })
  }
})

test('what can not be read stays where it is', async () => {
  localStorage.clear()
  localStorage.setItem('korrindal.scratch.v1', '{"state":')
  const { entries, connect } = crashingDatabase()
  await moveLocalStorage(localStorage, browserRecords(connect().database))
  expect([entries.size, localStorage.length]).toEqual([0, 1])
})
