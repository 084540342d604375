/*
 * Tests how the code of a project becomes an OpenAPI document and how that document is shown at a
 * local address. The first test calls the tools as an agent does, on a folder written to disk,
 * with the reader program that is built once before the tests. The second one talks to
 * Documentation over HTTP, then opens another instance on the same folder to see what has been
 * kept there.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { builtReader } from '../../../source-code/test/built-reader'
import type { askReader } from '../../ask-reader'
import { useEngine } from '../../protocol/test/engine-for-tests'
import { hostForTests } from '../../test/host-for-tests'
import { Documentation } from '../documentation'
import { agentTools, written } from '../test/agent-tools'

const engine = useEngine()
let program = ''
beforeAll(async () => {
  program = await builtReader()
})

// It lies beside the built program, not beside its sources.
vi.mock('../../ask-reader', async (original) => {
  const real = await original<{ askReader: typeof askReader }>()
  return {
    // The program is looked up at each call and not when the mock is set up, because beforeAll
    // fills it in later.
    askReader: (...[task, ask, options]: Parameters<typeof askReader>) =>
      real.askReader(task, ask, { ...options, program }),
  }
})

const routes = (path: string) =>
  `import express from 'express'\nconst app = express()\napp.get('${path}', (req, res) => { res.json({ id: 1 }) })\n`

test('an agent gets the document of a project, and nothing of what lies outside of it', async () => {
  const around = mkdtempSync(join(tmpdir(), 'projects-'))
  const root = join(around, 'shop')
  mkdirSync(root)
  // Run as a program, this file would write ran.txt and end the process. The folder listing
  // further down shows that it was only read.
  writeFileSync(join(root, 'app.ts'), `${routes('/pets')}process.exit(writeFileSync('ran.txt', ''))\n`)
  mkdirSync(join(around, 'private'))
  writeFileSync(join(around, 'private/app.ts'), routes('/secrets'))
  // Both links lie within the root but lead out of it. A scan that followed either would count
  // more than one file and find /secrets.
  symlinkSync(join(around, 'private'), join(root, 'linked'))
  symlinkSync(join(around, 'private/app.ts'), join(root, 'linked.ts'))

  const call = await agentTools(engine, written({ openapi: '3.1.0', paths: {} }))
  // Without "from" the answer is the summary of a new scan; with it, the text of the document.
  const found = JSON.parse(await call('scan_code_to_openapi', { root }))
  expect(found).toMatchObject({ filesScanned: 1, frameworks: ['express'], documentValid: true })
  const document = JSON.parse(await call('scan_code_to_openapi', { root, from: 0 }))
  expect([document.openapi, Object.keys(document.paths)]).toEqual(['3.2.0', ['/pets']])
  expect(readdirSync(root).sort()).toEqual(['app.ts', 'linked', 'linked.ts'])
  // The next scan without "from" has to replace the kept result, or the page after it would still
  // show /pets.
  writeFileSync(join(root, 'app.ts'), routes('/cats'))
  await call('scan_code_to_openapi', { root })
  expect(await call('scan_code_to_openapi', { root, from: 0 }), 'the code by now').toContain('/cats')

  await expect(call('scan_code_to_openapi', { root: 'shop' })).rejects.toThrow('Give its absolute path')
  expect(JSON.parse(await call('get_code_scan_capabilities')).frameworks.typescript).toContain('express')
})

test('documentation of code goes to who has its address, and is known as published without its token', async () => {
  const { folder } = hostForTests()
  const shown = { root: '/shop', name: 'Shop', text: '{}' }
  const open = async () => {
    const documentation = new Documentation(folder)
    const { id, address } = await documentation.show(shown)
    const at = (path: string) => new URL(path, address)
    return { documentation, id, at }
  }
  const { documentation, id, at } = await open()
  // A request for an unknown id does not count as showing, so wasShown is still false on the next
  // line.
  expect((await fetch(at('/document/another'))).status).toBe(404)
  expect(documentation.publicationOf()).toEqual({ id, name: 'Shop', wasShown: false, status: 'local' })
  expect(await (await fetch(at(`/document/${id}`))).json()).toEqual({ name: 'Shop', text: '{}' })

  const place = { documentId: 'd', organizationId: 'o', mcpEnabled: true }
  const told = {
    status: 'published',
    link: 'https://cloud.test/d',
    hosted: { ...place, publicToken: 'tok_9f8e' },
  }
  await fetch(at(`/publication/${id}`), { method: 'POST', body: JSON.stringify(told) })
  expect(documentation.publicationOf(id)).toMatchObject({
    wasShown: true,
    status: 'published',
    link: told.link,
  })
  // This instance shares nothing but the folder with the first, so what it knows of the
  // publication was read from there. The answer equals the place alone, without the publicToken
  // that was posted.
  const later = await open()
  const hosted = async () => (await fetch(later.at(`/publication/${later.id}`))).json()
  expect(await hosted()).toEqual({ hosted: place })
  const [file = ''] = readdirSync(join(folder, 'code-documentation'))
  expect(readFileSync(join(folder, 'code-documentation', file), 'utf8')).not.toContain('tok_9f8e')

  // A null for hosted takes the stored place away, and the answer is then an empty object.
  const withdrawn = { method: 'POST', body: JSON.stringify({ status: 'local', hosted: null }) }
  await fetch(later.at(`/publication/${later.id}`), withdrawn)
  expect(await hosted()).toEqual({})
})
