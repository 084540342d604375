/*
 * Checks how the analysis finds a source for each placeholder: the answer of an earlier step, a
 * seeded variable, a data row or a value from the user. What has no source must turn up as missing
 * and be asked for. The prompt block and the regression messages are built from such flows and
 * compared word for word, so new wording has to be changed here as well.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import type { ScenarioDefinition, ScenarioStep } from '../plan/scenario-plan'
import { analyzeScenarioDataFlow, humanizeVariableName } from './data-flow'
import { dataFlowPromptBlock, findDataFlowRegressions } from './data-flow-texts'
import { collectPlaceholders } from './placeholders'

const operation = { responses: {} }
/**
 * The operations have a summary, an operationId or neither, to show where the name of a step comes
 * from.
 */
const inventory = buildApiInventory({
  paths: {
    '/login': { post: { ...operation, summary: 'Log in' } },
    '/orders': { get: { ...operation, operationId: 'listOrders' }, post: operation },
    '/orders/{id}': { get: operation },
  },
})!
/**
 * The lower-case method is deliberate input: the definition must come back with "POST /login".
 */
const login: ScenarioStep = {
  id: 's1',
  ref: 'post /login',
  request: { extract: [{ name: 'token', from: 'body', path: '$.data.token' }] },
}
/**
 * Has a method and a path in place of a ref, which must become "GET /orders". The blanks inside
 * "{{ page }}" must not become part of the name.
 */
const useToken: ScenarioStep = {
  method: 'GET',
  path: '/orders',
  request: { values: { header: { Authorization: 'Bearer {{token}}' }, query: { page: '{{ page }}' } } },
}
/**
 * The steps are spread last and win over the plan's; values are what the user has already
 * provided.
 */
const analyze = (steps: ScenarioStep[], plan: Partial<ScenarioDefinition> = {}, values = {}) =>
  analyzeScenarioDataFlow({ name: 'Plan', ...plan, steps }, inventory, values)

test('placeholders are found in texts at any depth, each once', () => {
  // Neither "{{$guid}}" nor the placeholder in a key is collected, and "page", written twice with
  // different blanks, is found once.
  const value = {
    a: '{{ page }} {{x-1.b}} {{First name}} {{$guid}}',
    b: [{ c: '{{page}}' }, '{{_z}}'],
    '{{key}}': 5,
  }
  expect(collectPlaceholders(value)).toEqual(['page', 'x-1.b', 'First name', '_z'])
})

test('what a step produces, the next one consumes; the rest is asked of the user', () => {
  const flow = analyze([login, useToken], { variables: { spare: '1' }, stopOnFailure: false })
  expect(flow).toMatchObject({
    valid: true,
    edges: [{ variable: 'token', fromIndex: 0, toIndex: 1, via: 'extract', location: 'header' }],
    missing: [{ name: 'page', stepIndex: 1, location: 'query' }],
    dataInputs: [{ name: 'page', label: 'Page', kind: 'text', required: true }],
    definition: {
      stopOnFailure: false,
      variables: { spare: '1' },
      steps: [
        { id: 's1', ref: 'POST /login', name: 'Log in', request: login.request },
        { ref: 'GET /orders', name: 'listOrders', request: useToken.request },
      ],
    },
  })
  expect(dataFlowPromptBlock(flow)).toBe(`DATA FLOW (host-verified; preserve these chains):
- step 1 produces "token" from response body $.data.token -> consumed by step 2 header
- seeded variable "spare" (unused)
- user must provide: "page" (step 2 query)`)
  const given = analyze([login, useToken], {}, { page: '2' })
  // The index -2 stands for the user, who is no step. The value given also moves into the
  // variables, and nothing is left to ask for.
  expect(given.edges.at(-1)).toMatchObject({ variable: 'page', fromIndex: -2, via: 'user' })
  expect([given.dataInputs, given.definition.variables]).toEqual([[], { page: '2' }])
})

test('a value that only comes later, or from no step, is missing once it is needed', () => {
  // The first use of the token comes before the login and lacks it; the second, at index 3, comes
  // after and lacks only the page. Both unknown steps are reported with their place in the plan,
  // and one without any ref as "<empty>".
  const late = analyze([useToken, login, { ref: 'GET /nowhere' }, useToken, {}])
  expect(late.unknownRefs).toEqual([
    { index: 2, ref: 'GET /nowhere' },
    { index: 4, ref: '<empty>' },
  ])
  expect(late.valid).toBe(false)
  expect(late.definition.steps[2]).toEqual({ ref: 'GET /nowhere' })
  expect(late.missing.map(({ name, stepIndex }) => [name, stepIndex])).toEqual([
    ['token', 0],
    ['page', 0],
    ['page', 3],
  ])
  // Page is missing at two steps but asked for once.
  expect(late.dataInputs.map(({ name, kind }) => [name, kind])).toEqual([
    ['token', 'secret'],
    ['page', 'text'],
  ])
  const values = { header: { Authorization: 'Bearer {{token}}' } }
  // The login now needs the very token that its own answer delivers, and a request is filled
  // before there is an answer.
  const early = analyze([{ ...login, request: { ...login.request, values } }])
  expect(early.missing, 'its own answer comes too late').toMatchObject([{ name: 'token', stepIndex: 0 }])
  // One row holds the token and the other the page: a column that occurs in some row is enough.
  // Rows of the step itself count as well, as the next case shows.
  expect(analyze([useToken], { data: [{ token: 'a' }, { page: '1' }] }).missing).toEqual([])
  const ownRows = { ...useToken, request: { ...useToken.request, data: [{ token: 'a', page: '1' }] } }
  expect(analyze([ownRows]).missing).toEqual([])
  expect(dataFlowPromptBlock(analyze([{ ref: 'listOrders' }]))).toBe('DATA FLOW: no variable chaining yet.')

  // Page is missing before and after, so it is not reported. The token loses its source when the
  // login no longer extracts it, which gives one message for each of the two steps that need it.
  const before = analyze([login, useToken, useToken])
  const after = analyze([{ ref: 'POST /login' }, useToken, useToken])
  expect(findDataFlowRegressions(before, after, i18n.t)).toEqual(
    [2, 3].map(
      (step) =>
        `The update removed the source of "token" needed by step ${step} GET /orders (header); restore an extract, seed it in variables, or ask the user for it.`,
    ),
  )
})

// A run of separators becomes one blank and a capital starts a new word but stays a capital, hence
// "Order Id" beside "User id".
test.each([
  ['user_id', 'User id'],
  ['orderId', 'Order Id'],
  ['x--api.key', 'X api key'],
])('%s is shown as %s', (name, label) => {
  expect(humanizeVariableName(name)).toBe(label)
})
