import { expect, test } from 'vitest'
import type { ScanOperation } from '../../codescan/model/records'
import { doubtUnguarded } from './unseen-guards'

/** `POST /cars`, `GET /admin/cars bearerAuth` */
function operationOf(line: string): ScanOperation {
  const [method, path, scheme] = line.split(' ')
  const security = scheme ? [{ [scheme]: [] }] : undefined
  return {
    method,
    path,
    gaps: [],
    confidence: 'high',
    ...(security && { security }),
  } as unknown as ScanOperation
}

const told = (lines: readonly string[]): string[] => {
  const operations = lines.map(operationOf)
  doubtUnguarded(operations)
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
    'nothing where strangers only read',
    ['GET /admin', 'GET /profile', 'POST /orders', 'POST /admin/login'],
    [],
  ],
])('public operations are doubted: %s', (_, lines, doubtful) => {
  expect(told(lines)).toEqual(doubtful)
})
