import { expect, test } from 'vitest'
import type { ScanOperation } from '../../codescan/model/records'
import { doubtKeys, doubtOptional, doubtUnguarded } from './unseen-guards'

/** `POST /cars`, `GET /admin/cars bearerAuth`, `GET /cars bearerAuth or-none` */
function operationOf(line: string): ScanOperation {
  const [method, path, scheme, orNone] = line.split(' ')
  const security = scheme ? [{ [scheme]: [] }, ...(orNone ? [{}] : [])] : undefined
  return {
    method,
    path,
    gaps: [],
    confidence: 'high',
    ...(security && { security }),
  } as unknown as ScanOperation
}

const told = (lines: readonly string[], doubt = doubtUnguarded): string[] => {
  const operations = lines.map(operationOf)
  doubt(operations)
  return operations
    .filter(({ confidence }) => confidence !== 'high')
    .map(({ method, path }) => `${method} ${path}`)
}

test.each([
  [
    'one that changes a profile',
    ['POST /me/avatar', 'GET /cars', 'POST /admin/cars bearerAuth', 'DELETE /admin/cars/{id} bearerAuth'],
    ['POST /me/avatar'],
  ],
  [
    'all that need a user, once many are open to strangers',
    [
      ...[
        'GET /admin/cars',
        'POST /admin/cars',
        'DELETE /admin/cars/{id}',
        'PUT /cars/{id}',
        'GET /admin/users bearerAuth',
      ],
      ...['POST /admin/login', 'POST /login', 'GET /', 'GET /health', 'GET /static/{file}'],
    ],
    ['GET /admin/cars', 'POST /admin/cars', 'DELETE /admin/cars/{id}', 'PUT /cars/{id}'],
  ],
  [
    'nothing of what belongs to a sign-in, or of files',
    [
      ...['POST /admin/login/code', 'GET /admin/login/code', 'GET /admin/static/{file}', 'GET /cars'],
      'POST /admin/cars bearerAuth',
    ],
    [],
  ],
  [
    'nothing where strangers only read',
    ['GET /admin', 'GET /profile', 'POST /orders', 'POST /admin/login'],
    [],
  ],
])('public operations are doubted: %s', (_, lines, doubtful) => {
  expect(told(lines)).toEqual(doubtful)
})

test('a sign-in that anybody could do without is doubted where strangers seem to change much', () => {
  const reading = ['GET /cars bearerAuth or-none', 'GET /cars/{id} bearerAuth or-none']
  const other = [
    'POST /login bearerAuth or-none',
    'POST /basket bearerAuth or-none',
    'PUT /cars/{id} bearerAuth',
  ]
  expect(told([...reading, ...other], doubtOptional)).toEqual([])
  const changing = ['POST', 'PUT', 'DELETE'].map((method) => `${method} /boats bearerAuth or-none`)
  expect(told([...reading, ...changing, 'GET /about'], doubtOptional)).toEqual([
    ...['GET /cars', 'GET /cars/{id}'],
    ...['POST /boats', 'PUT /boats', 'DELETE /boats'],
  ])
  // Where almost all changes are for users, only the others are.
  const ofUsers = Array.from({ length: 20 }, (_, at) => `POST /cars/${at} bearerAuth`)
  expect(told([...reading, ...changing, ...ofUsers], doubtOptional)).toEqual([
    ...['POST /boats', 'PUT /boats', 'DELETE /boats'],
  ])
})

test('a key in a header is more than a parameter, unless a webhook is signed with it', () => {
  const reads = (line: string, name: string) => ({
    ...operationOf(line),
    parameters: [{ name, in: 'header', required: false, schema: {} }],
  })
  const operations = [
    reads('GET /cars', 'X-Agent-Signature'),
    reads('GET /towns', 'X-CSRF-Token'),
    reads('POST /stripe/webhooks', 'Stripe-Signature'),
    reads('GET /users bearerAuth', 'X-Api-Key'),
  ]
  doubtKeys(operations)
  expect(operations.map(({ confidence }) => confidence)).toEqual(['medium', 'high', 'high', 'high'])
})
