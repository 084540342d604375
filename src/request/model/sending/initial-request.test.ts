/*
 * Opens requests through initialRequest and looks at the parameter rows and values that result.
 * Both tests start from the same bare operation and override only the fields they are about. Rows
 * come from three places here: the saved parameters, an older header text and the address itself.
 */
import { expect, test } from 'vitest'
import { operationRequest } from '../operation-request'
import { parameterKey } from '../saved-debug-request'
import { initialRequest, type RequestSource } from './initial-request'

const place = { path: '/pets', method: 'get' }
/**
 * Gives a complete request with defaults, so each test names only what it changes.
 */
const described = operationRequest({ paths: { '/pets': { get: { responses: {} } } } }, place)!
const open = (request: Partial<RequestSource['request']>) =>
  initialRequest({
    protocol: 'http',
    summary: '',
    request: { ...described, ...request },
    isSaved: true,
    config: {},
    auth: { type: 'none' },
    servers: [],
    activeServerId: '',
  })

test('headers that an earlier version kept as a text become rows, and none takes the place of a typed one', () => {
  // Disabled on purpose: a typed value wins over the header text even when it is switched off.
  const typed = { value: 'typed', enabled: false }
  const { parameters, values, headersText } = open({
    headers: '{"X-Typed": "old", "X-Old": "kept"}',
    parameters: [{ name: 'X-Typed', in: 'header' }],
    values: { [parameterKey('header', 'X-Typed')]: typed },
  })
  expect(parameters.map(({ name }) => name)).toEqual(['X-Typed', 'X-Old'])
  expect(values).toEqual({
    [parameterKey('header', 'X-Typed')]: typed,
    [parameterKey('header', 'X-Old')]: { value: 'kept', enabled: true },
  })
  // Emptied once its headers are rows, so the text can't override them later.
  expect(headersText).toBe('{}')
  // A text that isn't a JSON object yields no rows and no error.
  expect(open({ headers: 'X-Old: kept' }).values).toEqual({})
})

test('a request opens with a row for each place and each name of its address', () => {
  // The name "page" stands in both path and query, and each place needs a row of its own, since
  // values are keyed by location and name.
  const { parameters, values } = open({
    url: 'https://a.test/{page}/pets?page=2',
    parameters: [{ name: 'page', in: 'query' }],
  })
  expect(parameters.map(({ name, in: location }) => `${location} ${name}`)).toEqual([
    'query page',
    'path page',
  ])
  expect(values[parameterKey('query', 'page')]).toEqual({ value: '2', enabled: true })
})
