/*
 * Tests the life of a variable: choosing the ones in force for an environment and a document,
 * letting narrower scopes win, filling nested names into a text, and merging back what request
 * scripts left. The merge cases compare three states: the variables the scripts saw, the maps they
 * reported, and the variables as they stand now.
 */
import { expect, test } from 'vitest'
import {
  homeOfDocument,
  scopeValues,
  substituteVariables,
  type Variable,
  type VariableScope,
  variableHome,
  variablesForServer,
  withScriptScopes,
} from './variables'

const make = (scope: VariableScope, name: string, value: string, more: Partial<Variable> = {}): Variable => ({
  id: `${scope} ${name}`,
  name,
  value,
  scope,
  enabled: true,
  ...more,
})
const scopes = ['globals', 'collection', 'environment', 'local'] as const

test.each([
  [['globals', 'collection', 'environment', 'local'], '', 'local'],
  [['globals', 'collection', 'environment'], '', 'environment'],
  [['globals', 'collection'], '', 'collection'],
  [['globals'], '', 'globals'],
  [['globals', 'collection', 'environment'], 'http://given', 'http://given'],
  [['globals', 'collection', 'environment', 'local'], 'http://given', 'local'],
])('defined in %j with the base URL %j', (defined, baseUrl, value) => {
  const variables = scopes
    .filter((scope) => defined.includes(scope))
    .map((scope) => make(scope, 'baseUrl', scope))
  // The list is reversed so that the result can only come from scope precedence, not from the
  // order of the variables. A given base URL ranks between environment and local.
  expect(substituteVariables('{{baseUrl}}/{{baseUrl}}', variables.reverse(), baseUrl)).toBe(
    `${value}/${value}`,
  )
})

test.each([
  ['{{missing}}', 'Variable missing is not defined.'],
  ['{{ off }}', 'Variable off is not defined.'],
  ['{{nested}}', 'Variable missing is not defined.'],
  ['{{x}}', 'The variable x leads back to itself: {{x}} → {{y}} → {{x}}.'],
  ['{{off}}', 'Variable off is not defined.'],
  ['{{constructor}}', 'Variable constructor is not defined.'],
])('%s is an error that names it', (text, message) => {
  // The value $& would insert the matched text if it were used as a replacement pattern; here it
  // has to come out as typed.
  const variables = [
    make('globals', ' a ', '$&'),
    make('globals', 'off', '1', { enabled: false }),
    make('globals', 'First name', '{{größe}}{{ a }}'),
    make('local', 'größe', 'x'),
    make('local', 'nested', '{{missing}}'),
    make('local', 'x', '{{y}}'),
    make('globals', 'y', '{{x}}'),
  ]
  // First name fills to {{größe}}{{ a }}, which fills again to x and $&. Single and empty braces
  // stay as they are.
  expect(substituteVariables('{a} {{a}} {{}} {{First name}}', variables)).toBe('{a} $& {{}} x$&')
  expect(() => substituteVariables(text, variables)).toThrow(message)
})

test('a variable bound to the active profile wins over one for all; two of a kind are an error', () => {
  const variables = [
    make('environment', 'a', 'bound', { serverId: 'A' }),
    make('environment', 'a', 'for all'),
    make('environment', 'a', 'elsewhere', { serverId: 'B' }),
  ]
  // Bound variables are put last and a later value replaces an earlier one, so A and B get their
  // own and an empty id falls back to the unbound one.
  const valueFor = (server: string) => scopeValues(variablesForServer(variables, server), 'environment').a
  expect([valueFor('A'), valueFor('B'), valueFor('')]).toEqual(['bound', 'elsewhere', 'for all'])
  const twice = [make('collection', 'a', '1'), make('collection', ' a ', '2')]
  expect(() => scopeValues(twice, 'collection')).toThrow('Duplicate variable "a" in scope "collection".')
})

test('what scripts changed is written back, unless the user changed it meanwhile', () => {
  const seen = [
    make('environment', 'kept', '1'),
    make('environment', 'set', '1', { serverId: 'A' }),
    make('environment', 'unset', '1'),
    make('environment', 'edited', '1'),
    make('globals', 'token', 'old'),
  ]
  // During the run the user changed edited and added a disabled alternative to set.
  const current = [
    ...seen.filter(({ name }) => name !== 'edited'),
    make('environment', 'edited', 'by the user'),
    make('environment', 'set', 'an alternative', { enabled: false }),
  ]
  // For each scope the last entry that holds a map counts: environment comes from the test entry,
  // so "too early" is ignored, and globals from the prerequest entry, as no later one has them.
  const report = {
    prerequest: [{ environment: { set: 'too early' }, globals: { token: 'new' } }, null],
    test: [{ environment: { kept: '1', set: 2, edited: 'by a script', apiKey: 'made' } }, { other: {} }],
  }
  const after = withScriptScopes(current, report, variablesForServer(seen, 'A'), 'A')
  // The variable unset is gone because the final map lacks it. The changed set moves to the end
  // with 2 turned into text, and keeps its binding to A.
  expect(after.map(({ name, value, secret, serverId }) => [name, value, secret, serverId])).toEqual([
    ['kept', '1', undefined, undefined],
    ['edited', 'by the user', undefined, undefined],
    ['set', 'an alternative', undefined, undefined],
    ['set', '2', false, 'A'],
    ['apiKey', 'made', true, 'A'],
    ['token', 'new', true, undefined],
  ])
})

test('what scripts add stays with its document, save what is global', () => {
  const added = { globals: { g: '1' }, collection: { c: '2' }, environment: { e: '3' }, local: { l: '4' } }
  const variables = withScriptScopes([], { prerequest: [added], test: [] }, [], 'live', 'pets')
  const seenBy = (environment: string, documentId: string) =>
    variablesForServer(variables, environment, homeOfDocument(documentId)).map(({ name }) => name)
  // Here e is bound to live, c and l to the pets document, and g to nothing, so g comes first and
  // the others drop out where their binding does not match.
  expect(seenBy('live', 'pets')).toEqual(['g', 'e', 'c', 'l'])
  expect(seenBy('other', 'pets')).toEqual(['g', 'c', 'l'])
  expect(seenBy('shops', 'shops')).toEqual(['g'])
})

test('a script neither changes nor deletes a local variable of the user', () => {
  const own = make('local', 'who', 'me')
  // For a variable the user does not own locally, the empty map would mean deletion.
  for (const local of [{ who: 'a script' }, {}]) {
    expect(withScriptScopes([own], { prerequest: [{ local }], test: [] }, [own], 'live', 'pets')).toEqual([
      own,
    ])
  }
})

test('what a script sets for its own request stands in front of no value for the next one', () => {
  const job = { id: 'j', name: 'job', value: '1', scope: 'environment', enabled: true } as const
  const left = { environment: { job: '1' }, local: { job: '2', other: '3' } }
  // The local job is dropped because an enabled environment variable has that name; other has no
  // such namesake, so it is kept.
  const variables = withScriptScopes([job], { prerequest: [left], test: [] }, [job], 'live', 'pets')
  expect(variables.map(({ name, value }) => [name, value])).toEqual([
    ['job', '1'],
    ['other', '3'],
  ])
})

test('an environment that was removed is in use no more: the next choice counts, or the document itself', () => {
  const left = [{ id: 'live', name: 'Live', url: '' }]
  expect(variableHome('pets', ['removed', 'live'], left)).toBe('live')
  expect(variableHome('pets', ['removed', null], left)).toBe(homeOfDocument('pets'))
})

test('who could read a shared variable still can when the script of another document has changed it', () => {
  const shared = make('globals', 'session', 'one', { givenTo: ['shops'] })
  const report = { prerequest: [{ globals: { session: 'two' } }], test: [] }
  const [changed] = withScriptScopes([shared], report, [shared], '', 'pets')
  expect(changed).toMatchObject({ value: 'two', givenTo: ['shops', 'pets'] })
  // A null value removes the variable, just as a name missing from the map does.
  const unset = { prerequest: [{ globals: { session: null } }], test: [] }
  expect(withScriptScopes([shared], unset, [shared], '', 'pets')).toEqual([])
})
