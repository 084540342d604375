// @vitest-environment jsdom
import { execFile, spawnSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { readyBeside } from '../../documents/import/keep-beside'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { comparable, startRecorder } from '../../host/protocol/test/recorder'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import { convertSource } from '../../openapi/import/convert-source'
import { readPasted } from '../../request/model/pasted-request'
import type { LiveSession } from './live-session'
import { openDebugSession } from './open-debug-session'
import { connectPage } from './test/connect-page'

// As the pages of public APIs show them, with secrets that hold whatever a key may hold. HOST stands for the server.

const documented = String.raw`
# payments
curl HOST/v1/charges -u 'sk_test_4eC39HqLyjW:' -d amount=2000 -d currency=usd -d "description=Charge for a@b.test" -d 'metadata[order_id]=6735'
curl HOST/v1/tokens -d 'client_secret=p%40ss%2Bw0rd%25%26%3D' -d grant_type=client_credentials
curl HOST/oauth2/token -u 'id-1:s&c=r#e%t+"/\$' -d 'grant_type=client_credentials'

# messages
curl -X POST 'HOST/2010-04-01/Accounts/AC0123456789abcdef0123456789abcdef/Messages.json' --data-urlencode 'To=+15558675310' --data-urlencode "Body=Hi there & you" -u 'AC0123456789abcdef0123456789abcdef:to%ken'
curl -d 'token=xoxb-1234567890-AbCdEfGh%2B%2F%3D&channel=%23general&text=hi+all' HOST/api/chat.postMessage

# mail
curl --request POST --url HOST/v3/mail/send --header 'Authorization: Bearer SG.aB+c/d=e~f|g' --header 'Content-Type: application/json' --data '{"personalizations": [{"to": [{"email": "a@b.test"}]}], "password": "q\"u\\o{t}e'"'"'é"}'

# code
curl -L -H "Accept: application/vnd.x+json" -H "Authorization: Bearer ghp_0123456789abcdefghijABCDEFGHIJ012345" -H "X-Api-Version: 2022-11-28" 'HOST/repos/o/r/issues?state=open&labels=a%2Cb'
curl -H 'PRIVATE-TOKEN: glpat-0a1B2c3D4e5F6g7H8i9J' -H 'Content-Type: application/json' HOST/api/v4/projects

# weather
curl 'HOST/data/2.5/weather?q=London,uk&appid=a%2Bb%26c%25d%23e%3Df'
curl 'HOST/maps/json?address=1600+Amphitheatre+Parkway&key=AIzaSyA-0123456789abcdefghijklmnopqrstu'
curl 'HOST/api/hello?code=aB3dE5fG7hI9jK1lM3nO5pQ7rS9tU1vW3xY5zA7b/c+d=='

# storage
curl 'HOST/bucket/a%20b.txt?X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=AKIAIOSFODNN7EXAMPLE%2F20130524%2Fus-east-1%2Fs3%2Faws4_request&X-Amz-Date=20130524T000000Z&X-Amz-Expires=86400&X-Amz-SignedHeaders=host&X-Amz-Signature=aeeed9bbccd4d02ee5c0109b86d86835f995330da4c265957d157751f604d404'
curl -X PUT -H 'x-ms-blob-type: BlockBlob' --data-binary 'plain text, a=b c' 'HOST/c/b.txt?sv=2022-11-02&sr=b&sig=Zm9v%2BYmFy%2Fb2F6cXV4MTIzNDU2Nzg5MDEyMw%3D%3D&se=2030-01-01T00%3A00%3A00Z'

# metrics
curl -i -XPOST 'HOST/write?db=mydb' --data-binary 'cpu_load_short,host=server01,region=us-west value=0.64 1434055562000000000'
curl -H 'Authorization: Token u:p=a&b' 'HOST/api/v2/write?org=o&bucket=b' --data-raw 'mem,host=a used=1'
curl -d 'bar=baz qux' HOST/hook
curl -H 'Content-Type:' -d 'a=b' HOST/untyped

# search
curl -X POST "HOST/_bulk?pretty" -H 'Content-Type: application/x-ndjson' --data-binary $'{"index":{"_id":"1"}}\n{"field1":"value1"}\n'
curl -X GET "HOST/my-index/_search?pretty" -H 'Content-Type: application/json' -d'{"query": {"match": {"user.id": "kimchy"}}}'
curl -X GET "HOST/_cat/indices" -H 'Content-Type: application/json'

# chat
curl HOST/v1/chat/completions -H "Content-Type: application/json" -H "Authorization: Bearer sk-proj-a_b-c0123456789abcdefghij" -d '{"model": "small", "messages": [{"role": "user", "content": "Say {hi} & <b>it'"'"'s</b>"}]}'
curl HOST/v1/messages -H "x-api-key: sk-ant-api03-a+b/c=d" -H "Content-Type: application/json" --data '{"max_tokens": 1024}'

# shops
curl -X POST HOST/soap -H 'Content-Type: text/xml; charset=utf-8' -d '<login><user>a</user><password>p&amp;q&lt;r</password></login>'
curl -d '{"user": "joe", "password": "a\"b\\c&d%25+e"}' HOST/login
curl -b 'session=a%2Bb/c=d; theme=dark' 'HOST/cart?access_token=t%20o%2Fk'
curl 'http://joe:p%40ss%2Bw+rd@SERVER/private'
curl -F 'token=a&b=c+d%' -F note=hi HOST/files -H 'Expect:'
curl -F 'list=a,b;type=text/csv;filename="my list.csv"' -F 'quoted="a;b"' HOST/files -H 'Expect:'

# old
curl -d 'user=joe&password=g%E4h1Xk9Z' HOST/login
curl 'HOST/a?x=%E4&api_key=g%E4h1Xk9Z77ab'
`
  .trim()
  .split('\n\n')
  .map((group) => group.slice(2).split('\n') as [api: string, ...commands: string[]])

const engine = useEngine()
const run = promisify(execFile)

/** What may be written in two ways, and every server reads in one. */
function readAlike(request: string): string {
  const boundary = /boundary=(\S+)/.exec(request)?.[1] ?? '--'
  return request
    .replaceAll(boundary, 'BOUNDARY')
    .replace(/(?<=^\S+ \S*)\+/g, '%20')
    .replace(/%(?:2[1247-9ACF]|3[ABDF]|40|5B|5D|7E)/gi, (code) => decodeURIComponent(code))
    .replace(/^(?:Content-Length|Expect): .*\n/gim, '')
    .replace(/^[\w-]+(?=: )/gm, (name) => name.toLowerCase())
    .replace(/(?<=^cookie: ).*/m, (cookies) => cookies.split('; ').sort().join('; '))
}

async function startComparing() {
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  const { host: server, requests } = await startRecorder()
  const heard = (written: string) => {
    const names = Array.from(written.matchAll(/-H ["']([\w-]+)/g), ([, name]) => name!)
    return requests.splice(0).map((request) => readAlike(comparable(request, names)))
  }
  return { server, heard }
}

function pasted(documentId: string, command: string): LiveSession {
  const document = { openapi: '3.1.0', info: { title: 'A', version: '1' }, paths: { '/': { get: {} } } }
  const session = openDebugSession({ documentId, path: '/', method: 'get' }, document)!
  expect(session.paste(readPasted(command)[0]!)).toBe(true)
  return session
}

async function sent(session: LiveSession): Promise<string> {
  onTestFinished(session.end)
  await session.start()
  return session.store.getState().error
}

const isInstalled = spawnSync('curl', ['--version']).status === 0

test.skipIf(!isInstalled).each(documented)(
  '%s: pasted and imported commands do what they did',
  async (api, ...commands) => {
    const { server, heard } = await startComparing()
    for (const [index, written] of commands.entries()) {
      const command = written.replace('HOST', `http://${server}`).replace('SERVER', server)
      await run('bash', ['-c', command.replace('curl', 'curl --silent --noproxy "*"')])
      const theirs = heard(written)

      const problem = await sent(pasted(`${api}-p${index}`, command))
      expect.soft([problem, ...heard(written)], `pasted: ${written}`).toEqual(['', ...theirs])

      const documentId = `${api}-i${index}`
      const { document: made, beside } = convertSource('curl', command)
      const keepBeside = await readyBeside(made, beside)
      keepBeside(documentId)
      const [{ path, method }] = beside.requests as [(typeof beside.requests)[0]]
      const error = await sent(openDebugSession({ documentId, path, method }, made)!)
      expect.soft([error, ...heard(written)], `imported: ${written}`).toEqual(['', ...theirs])
    }
  },
)

test.skipIf(!isInstalled)('a file that a command names goes out once it is chosen', async () => {
  const { server, heard } = await startComparing()
  const folder = await mkdtemp(join(tmpdir(), 'korrindal-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'a b.json')
  await writeFile(path, '{"a": [1]}')
  const commands = [
    `--data-binary @"${path}" HOST`,
    `-H 'Content-Type: application/json' -d @"${path}" HOST/pets`,
    `--json @"${path}" HOST/pets`,
    `-H 'Content-Type: image/png' -T "${path}" HOST/folder/`,
  ]
  for (const [index, written] of commands.entries()) {
    const command = `curl ${written.replace('HOST', `http://${server}`)}`
    await run('bash', ['-c', command.replace('curl', 'curl --silent --noproxy "*"')])
    const theirs = heard(written)
    expect(theirs).toHaveLength(1)
    const session = pasted(`file-${index}`, command)
    expect(await sent(session)).toContain('Select the file')
    expect(heard(written)).toEqual([])
    const { bodyType, bodyFiles } = session.store.getState()
    const file = bodyFiles![bodyType]!
    expect(file).toMatchObject({ name: 'a b.json', path: '' })
    session.store.setState({ bodyFiles: { [bodyType]: { ...file, path } } })
    expect([await sent(session), ...heard(written)]).toEqual(['', ...theirs])
  }
  // Among other pieces what it holds has to be typed.
  const letter = pasted('letter', `curl --data-urlencode text@letter.txt -d a=1 http://${server}`)
  expect(await sent(letter)).toBe('Variable letter.txt is not defined.')
})
