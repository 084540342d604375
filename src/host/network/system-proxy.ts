import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

export interface SystemProxy {
  http?: string
  https?: string
  /** Where a script lies that chooses for each address. */
  script?: string
  /** Hosts that are reached directly. */
  bypass: string[]
}

const run = promisify(execFile)
const ask = async (program: string, ...args: string[]): Promise<string> => {
  const { stdout } = await run(program, args, { timeout: 3000, windowsHide: true })
  return stdout
}

/** To ask takes longer than many a request; but whoever changes the settings means the next one. */
const freshMs = 3000
let asked: { at: number; settings: Promise<SystemProxy> } | undefined

/** The proxy that the environment names, else that of the system's settings. */
export async function systemProxy(): Promise<SystemProxy> {
  const named = proxyOfEnvironment(process.env)
  if (named) return named
  const now = performance.now()
  if (!asked || now - asked.at > freshMs) asked = { at: now, settings: proxyOfSettings(process.platform) }
  return asked.settings
}

async function proxyOfSettings(platform: NodeJS.Platform): Promise<SystemProxy> {
  try {
    switch (platform) {
      case 'darwin':
        return readMacProxy(await ask('scutil', '--proxy'))
      case 'win32':
        return readWindowsProxy(
          await ask('reg', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'),
        )
      default:
        return readGnomeProxy(await ask('gsettings', 'list-recursively', 'org.gnome.system.proxy'))
    }
  } catch {
    return { bypass: [] } // A system without such settings has no proxy.
  }
}

export function proxyOfEnvironment(env: NodeJS.ProcessEnv): SystemProxy | undefined {
  const value = (name: string) => env[name.toLowerCase()] || env[name]
  const http = value('HTTP_PROXY') || value('ALL_PROXY')
  const https = value('HTTPS_PROXY') || value('ALL_PROXY')
  // There a name means all that lies below it, too.
  const bypass = (value('NO_PROXY') ?? '').split(',').flatMap((entry) => {
    const name = entry.trim().replace(/^\./, '')
    return /^[\w.-]*[a-z][\w.-]*(?::\d+)?$/i.test(name) ? [name, `.${name}`] : [entry]
  })
  return http || https ? { http, https, bypass } : undefined
}

export function readMacProxy(text: string): SystemProxy {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.+)$`, 'm').exec(text)?.[1]
  const address = (kind: string) =>
    value(`${kind}Enable`) === '1'
      ? `http://${value(`${kind}Proxy`)}:${value(`${kind}Port`) ?? 80}`
      : undefined
  const socks = address('SOCKS')?.replace(/^http/, 'socks5')
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? ''
  return {
    http: address('HTTP') ?? socks,
    https: address('HTTPS') ?? socks,
    ...(value('ProxyAutoConfigEnable') === '1' && { script: value('ProxyAutoConfigURLString') }),
    bypass: [...exceptions.matchAll(/\d+ : (.+)/g)].map(([, host]) => host!),
  }
}

export function readWindowsProxy(text: string): SystemProxy {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm').exec(text)?.[1]
  const script = value('AutoConfigURL')
  if (script) return { script, bypass: [] }
  if (Number(value('ProxyEnable')) !== 1) return { bypass: [] }
  // One server for all, or "http=a:80;https=b:80".
  const server = value('ProxyServer') ?? ''
  const address = (kind: string) => {
    const host = server.includes('=') ? new RegExp(`(?:^|;)${kind}=([^;]+)`).exec(server)?.[1] : server
    return host ? host.replace(/^(?!https?:\/\/)/, 'http://') : undefined
  }
  const socks = server.includes('=') ? address('socks')?.replace(/^http/, 'socks5') : undefined
  return {
    http: address('http') ?? socks,
    https: address('https') ?? socks,
    bypass: (value('ProxyOverride') ?? '').split(';'),
  }
}

export function readGnomeProxy(text: string): SystemProxy {
  const value = (schema: string, name: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${schema} ${name} '?(.*?)'?$`, 'm').exec(text)?.[1]
  if (value('', 'mode') === 'auto') return { script: value('', 'autoconfig-url'), bypass: [] }
  if (value('', 'mode') !== 'manual') return { bypass: [] }
  const address = (schema: string) => {
    const host = value(schema, 'host')
    return host ? `http://${host}:${value(schema, 'port')}` : undefined
  }
  const socks = address('.socks')?.replace(/^http/, 'socks5')
  return {
    http: address('.http') ?? socks,
    https: address('.https') ?? address('.http') ?? socks,
    bypass: [...(value('', 'ignore-hosts') ?? '').matchAll(/'([^']*)'/g)].map(([, host]) => host!),
  }
}
