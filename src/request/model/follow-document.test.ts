/*
 * Plays out merges of three states: what the document said before, what the user made of it and
 * what the document says now. Messages are matched by their ids, parameters by place and name.
 */
import { expect, test } from 'vitest'
import { type DocumentedRequest, followDocument, followMessages } from './follow-document'
import type { MessageGroup } from './message-group'

const message = (id: string, body = ''): MessageGroup => ({ id, name: id, type: 'text', body })

test('of the messages that a document drops those stay that somebody has edited', () => {
  const before = [message('join'), message('leave')]
  const edited = [message('join', 'mine'), message('leave'), message('own')]
  // "leave" is untouched and gone from the document, so it falls out; "own" was never in the
  // document and stays; "wave" is in neither older list and comes last.
  expect(followMessages(edited, before, [message('wave')])).toEqual([
    message('join', 'mine'),
    message('own'),
    message('wave'),
  ])
  // One that was taken out by hand does not come back, and a new name reaches the edited one.
  const renamed = { ...message('join'), name: 'Enter' }
  expect(followMessages([message('join', 'mine')], before, [renamed, message('leave')])).toEqual([
    { ...renamed, body: 'mine' },
  ])
  expect(followMessages([message('join')], before, []), 'a request has one at least').toHaveLength(1)
})

test('a request follows its document in all that nobody has edited', () => {
  const row = (name: string, description = '') => ({ name, in: 'query', description })
  const before: DocumentedRequest = {
    summary: 'List',
    method: 'GET',
    body: '{}',
    bodyType: 'application/json',
    parameters: [row('page'), row('sort'), row('old')],
  }
  const now = { ...before, summary: 'List pets', body: '<a/>', bodyType: 'text/xml' }
  const parameters = [row('page', 'from 1'), row('limit')]
  expect(followDocument(before, before, { ...now, parameters })).toEqual({ ...now, parameters })

  // The edited body keeps its JSON type although the document now says text/xml. The untouched
  // "sort" goes with the document, and "limit" is added behind the kept rows.
  const edited = { ...before, body: '{"a":1}', parameters: [row('page', 'mine'), row('sort'), row('own')] }
  expect(followDocument(edited, before, { ...now, parameters })).toEqual({
    ...now,
    body: '{"a":1}',
    bodyType: 'application/json',
    parameters: [row('page', 'mine'), row('own'), row('limit')],
  })
})
