import { expect, test, vi } from 'vitest'
import { convertImport } from './convert-import'
import { downloadImportFile } from './download-import-file'
import type { WriteAnswer, WriteRequest } from './write-openapi32.worker'

vi.mock('./download-import-file', async (original) => ({
  ...(await original<object>()),
  downloadImportFile: vi.fn(),
}))

/** A worker that asks for these files, and writes down which of them it got. */
const askingFor = (missing: string[]) =>
  class {
    onmessage = (_: { data: WriteAnswer }) => {}
    postMessage({ files = {} }: WriteRequest) {
      const left = missing.filter((name) => !(name in files))
      this.onmessage({ data: left.length > 0 ? { missing: left } : { value: Object.values(files).join('') } })
    }
    terminate() {}
  }

test('a document of the web brings the files beside it, and says which of them are lost', async () => {
  vi.stubGlobal('Worker', askingFor(['shop/pet.yaml', 'gone.yaml']))
  vi.mocked(downloadImportFile).mockImplementation(async (address) => {
    if (address !== 'https://a.test/shop/pet.yaml') throw new Error('HTTP 404')
    return new File(['pet'], 'pet.yaml')
  })
  const text = 'openapi: 3.1.0'
  const { value, warnings } = await convertImport(
    new File([text], 'api.yaml'),
    text,
    undefined,
    'https://a.test/shop/api.yaml',
  )
  expect(value).toBe('pet')
  expect(warnings).toEqual(['Files beside the document could not be read: gone.yaml.'])
})

test('a document that nobody can read stays as it is, for whoever wants to mend it', async () => {
  vi.stubGlobal('Worker', askingFor(Array.from({ length: 501 }, (_, index) => `${index}.yaml`)))
  const text = 'openapi: 3.1.0\n{'
  const { name, value, warnings } = await convertImport(new File([text], 'api.json'), text)
  expect([name, value]).toEqual(['api.json', text])
  expect(warnings).toEqual(['The document could not be upgraded.'])
})
