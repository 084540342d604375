import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { createPacResolver } from 'pac-resolver'
import { QuickJS } from 'quickjs-wasi'
import machine from 'quickjs-wasi/quickjs.wasm?url&inline'
import { failureText } from './failure-text'
import { readText } from './read-text'

/** A script that companies put on their network: it names the proxy for each address. */
type Script = (url: URL) => Promise<string>

const longestScript = 2 ** 20
/** One that hangs would hold up everything else here. */
const patienceMs = 1000
/** A laptop changes its network, and a company its script. */
const lifetimeMs = 5 * 60_000

const known = new Map<string, { script: Promise<Script | undefined>; until: number }>()

/** The proxy that the script at an address chooses for `url`; nothing where it is reached directly. */
export async function proxyByScript(url: URL, address: string): Promise<string | undefined> {
  const found = known.get(address)
  const entry =
    found && found.until > Date.now() ? found : { script: read(address), until: Date.now() + lifetimeMs }
  known.set(address, entry)
  try {
    const choose = await entry.script
    if (!choose) known.delete(address)
    // As browsers do: a script has no business with what is asked there.
    return choose && proxyIn(await choose(new URL(url.origin)))
  } catch (error) {
    known.delete(address)
    throw new Error(
      `The system's proxy is chosen by the script ${address}, which failed: ${failureText(error)}. Name the proxy in the settings.`,
    )
  }
}

/** "PROXY a:80; DIRECT": the first counts. */
export function proxyIn(answer: string): string | undefined {
  const [kind = '', host] = answer.split(';')[0]!.trim().split(/\s+/)
  if (!host || /^direct$/i.test(kind)) return undefined
  const scheme = { PROXY: 'http', SOCKS: 'socks5' }[kind.toUpperCase()] ?? kind.toLowerCase()
  return `${scheme}://${host}`
}

async function read(address: string): Promise<Script | undefined> {
  // Who takes the company's laptop home gets no script there, and needs no proxy.
  const text = await textAt(new URL(address)).catch(() => undefined)
  if (text === undefined) return undefined
  let begun = 0
  const vm = await QuickJS.create({
    wasm: Buffer.from(machine.slice(machine.indexOf(',') + 1), 'base64'),
    interruptHandler: () => performance.now() - begun > patienceMs,
  })
  begun = performance.now()
  const find = createPacResolver(vm, text)
  return (url) => {
    begun = performance.now()
    return find(url)
  }
}

async function textAt(url: URL): Promise<string> {
  if (url.protocol === 'file:') return readFile(fileURLToPath(url), 'utf8')
  // It lies on this side of the proxy.
  const response = await fetch(url, { signal: AbortSignal.timeout(10_000) })
  if (!response.ok) throw new Error(`its server answered ${response.status}`)
  return readText(response, longestScript)
}
