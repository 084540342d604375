/*
 * Checks the answers for single texts, with undefined for expressions that cannot be read, and
 * that nested repetition stays quick.
 */
import { describe, expect, test } from 'vitest'
import { fitting } from './fitting-pattern'

describe('whether a text fits an expression', () => {
  test.each([
    ['^/api/(doc|info)$', '/api/info', true],
    ['^/api/(doc|info)$', '/api/infos', false],
    ['(^(/login/|/oauth2/))+', '/oauth2/start', true],
    ['(^(/login/|/oauth2/))+', '/my/login/', false],
    ['^/[a-z]{2}/(?!news)', '/en/users', true],
    ['^/[a-z]{2}/(?!news)', '/en/news', false],
    ['^/[a-z]{2}/(?!news)', '/eng/users', false],
    ['^/event/.*/(vote|talks?)\\b?', '/event/7/talk', undefined],
    ['^/event/.*/(vote|talks?)', '/event/7/talk', true],
    ['\\.json$', '/a.json', true],
    ['\\.json$', '/ajson', false],
    ['(?i)^/a', '/A', undefined],
    ['^/a{2,3}$', '/aaaa', false],
    ['^/a{2,3}$', '/aaa', true],
    ['(', '/', undefined],
  ])('%s and %s', (pattern, text, expected) => {
    // A refused expression, such as `(?i)^/a`, gives no function, so the optional call yields
    // undefined; `toBe` keeps that apart from false, a text that doesn't fit.
    expect(fitting(pattern)?.(text)).toBe(expected)
  })

  test('takes no longer for one that has many ways', () => {
    const many = fitting('^((a+)+|(a|a)*){9}$')!
    const start = performance.now()
    // The final `!` keeps `$` out of reach, so a matcher that goes back would try each way to
    // split the 80 letters before failing.
    expect(many(`${'a'.repeat(80)}!`)).toBe(false)
    expect(performance.now() - start).toBeLessThan(2000)
  })
})
