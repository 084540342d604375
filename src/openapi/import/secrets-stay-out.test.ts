import { expect, test } from 'vitest'
import { convertSource } from './convert-source'

const schema = 'https://schema.getpostman.com/json/collection/v2.1.0/collection.json'
const token = 'q7Rt9vBx2LmZ'

test('what stands in the variables of a collection gets into the document, unless it lets somebody in', () => {
  const collection = {
    info: { name: 'Shop', schema },
    variable: [
      { key: 'apiToken', value: token },
      { key: 'shop', value: 'berlin' },
      { key: 'login', value: `https://ann:w0rd99@id.test/token?client_secret=${token}&tenant=1` },
    ],
    auth: {
      type: 'oauth2',
      oauth2: [
        { key: 'grant_type', value: 'client_credentials' },
        { key: 'accessTokenUrl', value: '{{login}}' },
        { key: 'scope', value: '{{shop}} {{apiToken}}' },
      ],
    },
    item: [{ name: 'List', request: { method: 'GET', url: 'https://a.test/{{shop}}/{{apiToken}}/pets' } }],
  }
  const { document } = convertSource('postman', JSON.stringify(collection))
  expect(document.components?.securitySchemes).toMatchObject({
    oauth2: {
      flows: {
        clientCredentials: {
          tokenUrl: 'https://id.test/token?tenant=1',
          scopes: { berlin: '', '{{apiToken}}': '' },
        },
      },
    },
  })
  expect(JSON.stringify(document)).not.toMatch(new RegExp(`${token}|w0rd99`))
})

test('passwords of a script are secrets, and those for the way to a server are no addresses', () => {
  const script = `
    PASSWORD=hunter2
    REGION=eu
    curl -U bob:w0rd98 --proxy-user ann:w0rd99 --pass w0rd97 --max-time 5 -u "ann:$PASSWORD" https://a.test/pets`
  const { requestCount, document, beside } = convertSource('curl', script)
  expect([requestCount, ...Object.keys(document.paths!)]).toEqual([1, '/pets'])
  expect(beside.variables.map(({ name, secret }) => [name, secret])).toEqual([
    ['PASSWORD', true],
    ['REGION', false],
  ])
  expect(JSON.stringify([document, beside.requests])).not.toMatch(/w0rd|hunter2/)
})
