/*
 * Gives driver messages, an Error object and missing values to `databaseErrorMessage` and compares
 * the sentence that comes back.
 */
import { expect, test } from 'vitest'
import { databaseErrorMessage } from './database-error-message'

// In the 'session_timeout' row a known failure word stands within quotes, so the message must come
// back unchanged and not as a timeout.
test.each([
  ["Table 'shop.orders' doesn't exist", 'No table named “shop.orders” exists on this database yet.'],
  ['connect ETIMEDOUT', 'Connection timed out. Check the host, port and network.'],
  [new Error('getaddrinfo ENOTFOUND db.example'), 'Cannot resolve the host. Check the hostname and network.'],
  ['ORA-01017: invalid credential', 'Authentication failed. Check the username and password.'],
  ["Unknown database 'shop'", 'Database or service unavailable. Check its name.'],
  ['self-signed certificate', 'TLS negotiation failed: self-signed certificate'],
  ["Unknown column 'session_timeout' in 'SELECT'", "Unknown column 'session_timeout' in 'SELECT'"],
  ['', 'Connection failed.'],
  [undefined, 'Connection failed.'],
])('%s', (error, message) => {
  expect(databaseErrorMessage(error)).toBe(message)
})
