import { expect, test } from 'vitest'
import { runCheck } from './run-check'

test.each([
  ['console.log("x".repeat(30_000), "fine")', 'pass'],
  ['console.log("x".repeat(30_000), "wrong"); process.exitCode = 3', 'fail'],
  ['process.kill(process.pid, "SIGKILL")', 'error'],
])('what a check comes to, and the end of what it says: %s', async (code, status) => {
  const command = { kind: 'test', title: 'Tests', command: process.execPath, args: ['-e', code] } as const
  const evidence = await runCheck(process.cwd(), command as never, new AbortController().signal)
  expect(evidence.status).toBe(status)
  if (status !== 'error') expect(evidence.stdout).toMatch(/x (?:fine|wrong)\n$/)
})
