/*
 * Checks that a beginning known only at run time moves from the paths into a base, and that a
 * second, differently named unknown stays in the path.
 */
import { expect, test } from 'vitest'
import type { FoundRoute } from '../frameworks/routes'
import { hole } from '../program/values'
import { withoutBase } from './base-path'

/**
 * Five routes, the least number for a shared beginning.
 */
const based = (start: string) =>
  withoutBase(['a', 'b', 'c', 'd', 'e'].map((name) => ({ path: `${start}/${name}` }) as FoundRoute))

test('an unknown beginning is one variable of the server, in however many pieces it comes', () => {
  const wanted = ['/a', '/b', '/c', '/d', '/e'].map((path) => ({ path, base: 'path' }))
  expect(based(`/${hole('path')}`)).toEqual(wanted)
  expect(based(`/${hole('path')}/${hole('path')}`)).toEqual(wanted)
  // Another name may be another thing for each address.
  expect(based(`/${hole('path')}/${hole('kind')}`)[0]).toMatchObject({ path: `/${hole('kind')}/a` })
})
