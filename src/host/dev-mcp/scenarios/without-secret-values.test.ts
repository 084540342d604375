/*
 * Puts a one-step scenario through `withoutSecretValues` and looks at what is left. `kept`
 * supplies the step and a document that asks for one API key header. First the secrets are written
 * out in the request itself; then one comes from a data row and is repeated in a script.
 */
import { expect, test } from 'vitest'
import type { ScenarioStep } from '../../../scenario/model/plan/scenario-plan'
import { withoutSecretValues } from './without-secret-values'

const document = {
  components: { securitySchemes: { door: { type: 'apiKey', in: 'header', name: 'X-Shop' } } },
}
const kept = (request: ScenarioStep['request'], more: object = {}) =>
  withoutSecretValues({ name: 'Buy', steps: [{ ref: 'GET /pets', request }], ...more }, document)

test('what a document asks of its callers is not saved, however its name is written', () => {
  const header = { 'X-SHOP': 'sesame', Authorization: 'Bearer friend', 'X-Page': 'two' }
  const { steps, variables } = kept(
    { values: { header, body: { note: 'sesame, {{who}}' } } },
    { variables: { who: 'ann', staff: 'friend' } },
  )
  expect(steps[0]!.request!.values).toEqual({
    header: { 'X-SHOP': '{{X-SHOP}}', Authorization: 'Bearer {{token}}', 'X-Page': 'two' },
    body: { note: '{{X-SHOP}}, {{who}}' },
  })
  // `staff` goes although nothing sends it by name: its value is the text that was sent as the
  // bearer token.
  expect(variables).toEqual({ who: 'ann' })
})

test('a variable that signs in has no value any more, and a script none in its code', () => {
  const values = { header: { 'X-Shop': '{{word}}' } }
  const rows = [{ word: 'sesame', count: '1' }]
  // The key header reads `{{word}}`, so that cell is dropped from the row and `count` stays.
  expect(kept({ values, data: rows }).steps[0]!.request).toEqual({ values, data: [{ count: '1' }] })
  const scripts = { test: 'pm.expect(pm.request.headers.get("x-shop")).to.eql("sesame")' }
  expect(() => kept({ values, data: rows, scripts })).toThrow('The script of step 1 holds a secret')
})
