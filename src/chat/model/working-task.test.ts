import { expect, test } from 'vitest'
import type { WorkingTask } from './chat-session'
import { detectGlobalIntent } from './global-intent'
import { afterAnswers, afterApply, onContinue } from './own-requests'
import { markTaskAccepted, markTaskProposed, markTaskRejected, resolveWorkingTask } from './working-task'

const focused: WorkingTask = {
  id: 'f',
  type: 'api-edit',
  mode: 'focused',
  target: 'get /a',
  intent: '',
  status: 'proposed',
}
const guided: WorkingTask = { id: 'g', type: 'api-design', mode: 'guided', intent: '' }
const scenarioDebug = { planCardId: 'plan', scenarioName: 'Buy', stepIndex: 1, ref: 'GET /a' }
const debugging: WorkingTask = { ...focused, id: 'd', type: 'scenario-debug', scenarioDebug }

test.each<[string, WorkingTask | undefined, string | undefined, Partial<WorkingTask> | undefined]>([
  ['hello', undefined, undefined, undefined],
  ['hello', undefined, 'GET /b', { type: 'api-edit', mode: 'focused', target: 'GET /b', status: 'planning' }],
  ['go on', focused, 'POST /b', { id: 'f', target: 'get /a', status: 'proposed', intent: 'go on' }],
  ['now GET /a, please', focused, undefined, { id: 'f' }],
  ['now change post /b.', focused, undefined, { type: 'api-edit', target: 'POST /b', status: 'planning' }],
  ['Why is the API /pets so slow?', undefined, undefined, undefined],
  ['Why is the API /pets slower than GET /b?', undefined, undefined, { target: 'GET /b' }],
  ['Add LINK /b', undefined, undefined, { target: 'LINK /b' }],
  ['go on', guided, undefined, { id: 'g' }],
  ['go on', guided, 'GET /b', { type: 'api-edit', mode: 'focused' }],
  ['POST /b', debugging, undefined, { id: 'd', target: 'POST /b', scenarioDebug }],
])('%j continues or begins a task', (userMessage, workingTask, selectedPath, expected) => {
  const task = resolveWorkingTask({ userMessage, globalIntent: false, selectedPath, workingTask })
  if (expected) expect(task).toMatchObject(expected)
  else expect(task).toBeUndefined()
  if (task && !expected?.id) expect(task.id).toMatch(/^task_[a-z\d]+_[a-z\d]+_[a-z\d]+$/)
})

test('a task is held to an operation as the document names it', () => {
  const currentSpec = 'paths: { "/pets/{id}": { get: {} } }'
  const targetOf = (userMessage: string) =>
    resolveWorkingTask({ userMessage, globalIntent: false, currentSpec })?.target
  const messages = ['Why does GET /pets/1 fail?', 'GET /pets/{id}: add a limit', '修改GET /pets/{id}的描述']
  for (const message of messages) expect(targetOf(message), message).toBe('GET /pets/{id}')
  expect(['Add GET /pets/mine', 'Add GET /pets'].map(targetOf)).toEqual(['GET /pets/mine', 'GET /pets'])
})

test('an operation that the user has chosen holds until another one is named', () => {
  const next = (userMessage: string, workingTask?: WorkingTask, chosen?: string) =>
    resolveWorkingTask({ userMessage, globalIntent: false, workingTask, ...(chosen && { chosen }) })
  const held = next('Shorter', debugging, 'GET /a')
  expect(held).toMatchObject({ type: 'api-edit', target: 'GET /a', isHeld: true })
  expect(next('And now?', held)).toMatchObject({ id: held!.id, isHeld: true })
  expect(next('POST /b, too', held)).not.toHaveProperty('isHeld')
})

test('a task ends with the operation that it was held to', () => {
  const ask = { userMessage: 'Call it Store', globalIntent: false, currentSpec: 'paths: { /b: { get: {} } }' }
  const deleted = { ...focused, target: 'DELETE /b', acceptedChanges: 1 }
  expect(resolveWorkingTask({ ...ask, workingTask: deleted })).toBeUndefined()
  // One that is still to be made.
  const planned = { ...deleted, acceptedChanges: 0 }
  expect(resolveWorkingTask({ ...ask, workingTask: planned })?.target).toBe('DELETE /b')
})

test('a message about the whole API ends what was going on', () => {
  const ask = { userMessage: 'GET /a: all of it', globalIntent: true, specVersion: 2, specFingerprint: 'f' }
  const task = resolveWorkingTask({ ...ask, workingTask: focused })
  expect(task).toMatchObject({ type: 'api-design', mode: 'guided', baseSpecVersion: 2, specFingerprint: 'f' })
  expect(task).not.toHaveProperty('target')
})

test.each([afterApply, afterAnswers, onContinue])(
  '%.40j goes on with what the user wished',
  (userMessage) => {
    const workingTask = { ...guided, intent: 'A shop' }
    const globalIntent = detectGlobalIntent(userMessage)
    expect(resolveWorkingTask({ userMessage, globalIntent, workingTask })).toEqual(workingTask)
  },
)

test.each([
  ['Clear the spec', true],
  ['delete every endpoint', true],
  ['Add a description to all operations', true],
  ['show all the public endpoints', true],
  ['把所有接口加上描述,添加示例', true],
  ['delete this operation', false],
  ['Update the whole GET /pets/{id} operation', false],
  ['Describe all fields of the operation GET /pets', false],
  ['Delete all endpoints but GET /pets', true],
  ['add a path', false],
  ['Is all well. The API works', false],
  ['', false],
])('%j is about the whole API: %s', (text, expected) => {
  expect(detectGlobalIntent(text)).toBe(expected)
})

test('a task remembers how its proposals fared', () => {
  const proposed = markTaskProposed({ ...focused, status: 'planning' }, 1)
  const accepted = markTaskAccepted(proposed, 2)
  expect([proposed.status, markTaskProposed(accepted).status]).toEqual(['proposed', 'in_progress'])
  expect(markTaskRejected(accepted, 3)).toMatchObject({
    status: 'in_progress',
    acceptedChanges: 1,
    rejectedChanges: 1,
    updatedAt: 3,
  })
})
