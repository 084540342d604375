/*
 * Writes preferences into a new profile, then over used ones, and reads the file back: offers and
 * zoom are reset, while neighbouring values such as `seen`, `other` and the dictionaries stay.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePreferences } from './profile-preferences'

test("a profile keeps the browser's own memory, but neither its zoom nor its offers", () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const path = join(profile, 'Default/Preferences')
  const read = () => JSON.parse(readFileSync(path, 'utf8'))
  writePreferences(profile)
  expect(read().credentials_enable_service).toBe(false)
  const used = {
    autofill: { profile_enabled: true, seen: 3 },
    partition: { per_host_zoom_levels: { x: { 'korrindal.localhost': { zoom_level: -0.6 } } }, other: 1 },
    spellcheck: { dictionaries: ['de'] },
  }
  writeFileSync(path, JSON.stringify(used))
  writePreferences(profile)
  expect(read()).toMatchObject({
    autofill: { profile_enabled: false, seen: 3 },
    partition: { per_host_zoom_levels: {}, other: 1 },
    spellcheck: used.spellcheck,
  })
  // `toMatchObject` accepts extra entries inside the empty object, so only this shows that the old
  // zoom is gone.
  expect(read().partition.per_host_zoom_levels).toEqual({})
  // The browser counts zoom in steps of 1.2, so a factor of 1.44, which is 1.2 times 1.2, is level
  // 2.
  writePreferences(profile, 1.44)
  expect(read().partition.per_host_zoom_levels.x['korrindal.localhost'].zoom_level).toBeCloseTo(2)
})
