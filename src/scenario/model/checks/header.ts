/*
 * Checks a response header in one of two ways: that it is there, or that its value holds a given
 * text. Which one applies depends on whether read kept a "contains", and compare and nameOf both
 * branch on that.
 */
import { fillBraces } from '../../../base/names-in-braces'
import { readText } from '../../../openapi/navigation/read-members'
import { headerOf } from '../run/answer'
import { redactSensitiveHeaders } from '../run/mask-secrets'
import { shown } from '../run/shown-value'
import type { CheckKind } from './check-kind'

export const header: CheckKind<{ key: string; contains?: string }> = {
  read(written) {
    const key = readText(written.key)
    const contains = readText(written.contains)
    // An empty "contains" is left out, so {key: "etag", contains: ""} becomes a check for presence
    // alone.
    return key ? { key, ...(contains && { contains }) } : undefined
  },
  compare({ key, contains }, { response }, valueFor) {
    const actual = headerOf(response.headers, key)
    const isThere = actual !== undefined
    const missing = `There is no header ${key}`
    // Here the evidence is a pair of booleans, not the header's value.
    if (!contains) return { path: key, expected: true, actual: isThere, passed: isThere, problem: missing }
    const expected = fillBraces(contains, valueFor)
    // Both values pass through redactSensitiveHeaders before they enter the message, for the
    // expected text may contain a filled-in variable.
    const show = (value: string) => shown(redactSensitiveHeaders(key, value))
    return {
      path: key,
      expected,
      actual,
      passed: isThere && actual.includes(expected),
      problem: isThere ? `Expected ${show(expected)} in ${key}, got ${show(actual)}` : missing,
    }
  },
  nameOf: ({ key, contains }, t) =>
    contains
      ? t('scenario.assertHeaderContains', { key, contains })
      : t('scenario.assertHeaderExists', { key }),
  example:
    '{"assert":"header","key":"content-type","contains":"json"}: "key" is required, "contains" is optional',
  members: {
    key: { type: 'string', description: 'its name.' },
    contains: { type: 'string', description: 'a part of its value, if you like.' },
  },
}
