import { expect, test, vi } from 'vitest'
import { keepSecretsOutOfLog } from './open-log'

test('what the program complains about is kept by others, and holds no secret', () => {
  const [error, warn] = (['error', 'warn'] as const).map((level) =>
    vi.spyOn(console, level).mockImplementation(() => {}),
  )
  keepSecretsOutOfLog()
  const refused = new Error('https://ann:s3cretWord@a.example refused')
  console.error('[a]', refused)
  console.warn('[a] %s', 'Authorization: Bearer sk1x9Qz7Lm2Pw8Rt4Vy6')
  const said = [error, warn].map((level) => String(level!.mock.lastCall))
  expect(said).toEqual([
    expect.stringMatching(/^\[a\] Error: .*a\.example refused/),
    expect.stringMatching(/^\[a\] Authorization: /),
  ])
  expect(said.join()).not.toMatch(/s3cretWord|sk1x9/)
})
