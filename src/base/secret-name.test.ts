/*
 * Runs a table of names and values through `isSecretValue`, then a short list of names through
 * `isSecretName`. The first weighs the value as well, so one name may stand in the table with both
 * answers, as `accessKey` and `session_id` do. The second looks at the name alone.
 */
import { expect, test } from 'vitest'
import { isSecretName, isSecretValue } from './secret-name'

// The expected answer comes first, since the title prints it first. "h7Gf53kLmn0Q" has just the 12
// signs that `looksRandom` asks for: one less, and `accessKey` would no longer count as secret.
// "summer2024term1" passes that test too, so under `sessionId` only the limit on `disorder` keeps
// it out.
test.each<[boolean, string, unknown]>([
  [true, 'access_token', 'abc'],
  [true, '["query","token"]', 'abc'],
  [true, 'X-Auth-Token', '{{token}}'],
  [true, 'passwordHint', 'dog'],
  [true, 'tokenValue', 'h7Gf53kLmn0Q'],
  [false, 'pageToken', 'h7Gf53kLmn0Q'],
  [false, '["query","nextPageToken"]', 'h7Gf53kLmn0Q'],
  [false, 'max_tokens', 4096],
  [false, 'prompt_tokens', '12'],
  [false, 'token_type', 'bearer'],
  [false, 'secret_type', 'deploy_key'],
  [true, 'secretName', 'h7Gf53kLmn0Q'],
  [false, 'authorizations_url', 'https://a.test/authorizations{/id}'],
  [false, 'secret_scanning', 'enabled'],
  [false, 'password_changed', '2026-01-01T00:00:00Z'],
  [false, 'TokenRequestedType', 'urn:ietf:params:oauth:token-type:access_token'],
  [false, 'limit', 'h7Gf53kLmn0Q'],
  [true, 'private_key', 'h7Gf53kLmn0Q'],
  [true, 'accessKey', 'h7Gf53kLmn0Q'],
  [false, 'accessKey', 'reports'],
  [true, 'Jwt:Key', 'swordfish'],
  [false, 'public_key', 'h7Gf53kLmn0Q'],
  [true, 'password', 'hunter2'],
  [true, 'password', '$ecret'],
  [true, 'DB_PASS', 'swordfish'],
  [true, 'dbPass', 'swordfish'],
  [true, 'pass', 'swordfish'],
  [true, 'smtp_passwd', 'swordfish'],
  [true, 'userPwd', 'swordfish'],
  [true, 'Cookie', 'theme=dark'],
  [true, 'session_id', 's%3Ah7Gf53kLmn0Q.x%2Fy'],
  [false, 'session_id', 'summer'],
  [false, 'sessionId', 'summer2024term1'],
  [false, 'tokenId', 'CryptoPunk7804'],
  [true, 'session', 's%3Ah7Gf53kLmn0Q.x%2Fy'],
  [true, 'password', 12345678],
  [false, 'pass', 12],
  [false, 'boarding_pass', 'KL 1024'],
  [false, 'bypass', 'cache'],
  [false, 'compass', 'north'],
  [false, 'authorization_decision', 'APPROVED'],
  [false, 'authorizationAmount', 1200],
  [false, 'client_secret_expires_at', 1577858400],
  [false, 'cookie_consent', 'given'],
  [false, 'password', '#/components/schemas/Password'],
])('%s: %s = %s', (isSecret, name, value) => {
  expect(isSecretValue(name, value)).toBe(isSecret)
})

// `spokenName` writes names in small letters before `password` sees them, which is how "ADMINPWD"
// is found.
test.each(['TOKEN', 'x-api-key', 'db_pass', 'ADMINPWD', 'Set-Cookie'])('%s names a secret', (name) => {
  expect(isSecretName(name)).toBe(true)
})
