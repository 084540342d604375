/*
 * Walks one folder through the states of an installation, so the order of steps counts: the file
 * `current` is missing for the first check and written before the second.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agentProgramIn, ownInstallation } from './installation'
import { hostForTests } from './test/host-for-tests'

test('agents are told of a program that outlives this version, or of one that is there at least', () => {
  const { folder } = hostForTests()
  const program = join(folder, 'versions/1.9.0')
  mkdirSync(program, { recursive: true })
  expect(ownInstallation(program), 'a clone').toBeUndefined()
  writeFileSync(join(folder, 'versions/current'), '1.9.0')
  const installation = ownInstallation(program)!
  expect(installation).toEqual({ folder, running: '1.9.0' })
  const starter = agentProgramIn(installation)
  expect([starter, existsSync(starter)]).toEqual([join(folder, 'agents.mjs'), true])
  // Nobody has made this folder, so writing the starter into it throws, and the path inside the
  // running version comes back.
  const closed = { folder: join(folder, 'closed'), running: '1.9.0' }
  expect(agentProgramIn(closed)).toBe(join(folder, 'closed/versions/1.9.0/dev-mcp/main.js'))
})
