import { beforeEach, expect, test, vi } from 'vitest'
import { downloadImportFile, type UrlImportError } from './download-import-file'

const yaml = 'openapi: 3.2.0'
const signal = new AbortController().signal
const download = async (address: string) => {
  try {
    const file = await downloadImportFile(address, signal)
    return [file.name, await file.text()]
  } catch (error) {
    const { code, details } = error as UrlImportError
    return [code, details]
  }
}

const send = vi.fn()
beforeEach(() => vi.stubGlobal('window', { protocolApi: { send }, sessionApi: {} }))
const answered = (status: number, body = yaml, headers = {}) => ({
  success: true,
  result: { response: { status, headers, body } },
})

test.each<[string, string, object, unknown[]]>([
  ['a document', 'https://a.test/my%20shop.json?v=2', answered(200), ['my shop.json', yaml]],
  ['a document without a name', 'https://a.test/', answered(200), ['import.yaml', yaml]],
  [
    'an address that leads elsewhere',
    'https://a.test/docs/old',
    answered(302, '', { Location: ['../new'] }),
    ['request', { status: 302, location: 'https://a.test/new' }],
  ],
  ['a missing one', 'https://a.test/x', answered(404), ['request', { status: 404, location: undefined }]],
  ['a page for people', 'https://a.test/x', answered(200, '<!doctype html><p>Hi'), ['web_page', {}]],
  [
    'one that is too long',
    'https://a.test/x',
    { success: false, result: { error: { code: 'maxResponseSize', message: '' } } },
    ['too_large', {}],
  ],
])('%s', async (_, address, answer, expected) => {
  send.mockResolvedValue(answer)
  expect(await download(address)).toEqual(expected)
})

test('nobody is asked with a password that stands in the address, or for what is no page of the web', async () => {
  send.mockClear()
  for (const address of ['https://ann:word@a.test/', 'file:///etc/hosts', 'a.test'])
    expect(await download(address)).toEqual(['url', {}])
  expect(send).not.toHaveBeenCalled()
})

test('a browser tab takes nothing of its user along, and follows nobody', async () => {
  vi.stubGlobal('window', {})
  const fetch = vi.fn(async (..._: Parameters<typeof globalThis.fetch>) => new Response(yaml))
  vi.stubGlobal('fetch', fetch)
  expect(await download('https://a.test/shop.yml')).toEqual(['shop.yml', yaml])
  expect(fetch.mock.lastCall![1]).toMatchObject({ credentials: 'omit', redirect: 'error' })
  fetch.mockResolvedValue(new Response('x'.repeat(6_000_000)))
  expect(await download('https://a.test/shop.yml')).toEqual(['too_large', {}])
})
