/*
 * Checks that the response body holds a given text. A written check without such a text is dropped
 * by read; otherwise compare fills the names in braces first and then looks for the result,
 * minding upper and lower case.
 */
import { cutOff } from '../../../base/clipped'
import { fillBraces } from '../../../base/names-in-braces'
import { readText } from '../../../openapi/navigation/read-members'
import { longestEvidence, textOf } from '../run/answer'
import { shown } from '../run/shown-value'
import type { CheckKind } from './check-kind'

export const bodyContains: CheckKind<{ contains: string }> = {
  read(written) {
    const contains = readText(written.contains)
    return contains ? { contains } : undefined
  },
  compare({ contains }, { response }, valueFor) {
    const expected = fillBraces(contains, valueFor)
    // The search covers the whole text and only the evidence is cut, so a match beyond
    // longestEvidence still passes.
    const text = textOf(response)
    return {
      expected,
      actual: cutOff(text, longestEvidence),
      passed: text.includes(expected),
      problem: `The body lacks ${shown(expected)}`,
    }
  },
  nameOf: ({ contains }, t) => t('scenario.assertBodyContains', { contains }),
  example: '{"assert":"bodyContains","contains":"text"}',
  members: { contains: { type: 'string', description: 'a part of the text.' } },
}
