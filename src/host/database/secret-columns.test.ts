/*
 * Checks `secretColumns` with MySQL statements: each row gives a statement, the names of its
 * result columns, and those that have to be reported.
 */
import { expect, test } from 'vitest'
import { secretColumns } from './secret-columns'

// The row that expects none has 'password' merely as a text and in its WHERE, which shows nothing
// of the column.
test.each([
  ['SELECT id, username, password FROM users', ['id', 'username', 'password'], ['password']],
  ['SELECT password AS p, username u FROM users', ['p', 'u'], ['p']],
  ["SELECT concat(username, ':', password) login, count(*) n FROM users", ['login', 'n'], ['login']],
  ['SELECT username, upper(password) FROM users', ['username', 'upper(password)'], ['upper(password)']],
  ['SELECT t.p x, t.id FROM (SELECT password AS p, id FROM users) t', ['x', 'id'], ['x']],
  ['WITH t (a) AS (SELECT password FROM users) SELECT a, now() b FROM t', ['a', 'b'], ['a']],
  ['SELECT username, id FROM a UNION SELECT `password`, id FROM a', ['username', 'id'], ['username']],
  ['SELECT *, upper(api_key) k FROM users', ['id', 'api_key', 'k'], ['api_key', 'k']],
  ["SELECT id, 'password' kind FROM users WHERE password IS NOT NULL", ['id', 'kind'], []],
  ['SELECT (SELECT max(token) FROM sessions) s, id FROM users', ['s', 'id'], ['s']],
])('%s', (sql, columns, secret) => {
  // `toEqual` also holds the answer to the order of `columns`.
  expect(secretColumns(sql, 'mysql', columns)).toEqual(secret)
})
