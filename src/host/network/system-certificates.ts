import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import tls, { type DetailedPeerCertificate, type TLSSocket } from 'node:tls'
import { promisify } from 'node:util'

const run = promisify(execFile)

let found: Promise<string[]> | undefined

/** What this system trusts beyond the authorities that Node knows: above all those of companies. */
export const systemCertificates = (): Promise<string[]> => {
  found ??= certificatesOfSystem().then(
    (all) => beyondNode(all),
    () => [], // A system that tells nothing trusts nobody else.
  )
  return found
}

const contentOf = (certificate: string) => certificate.replace(/\s/g, '')

function beyondNode(certificates: string[]): string[] {
  const known = new Set(tls.rootCertificates.map(contentOf))
  return certificates.filter((certificate) => {
    const content = contentOf(certificate)
    return !known.has(content) && known.add(content)
  })
}

/** Whether every browser trusts whoever is at the other end, too. */
export function isWidelyTrusted(line: TLSSocket): boolean {
  let certificate: DetailedPeerCertificate = line.getPeerCertificate(true)
  while (certificate.issuerCertificate && certificate.issuerCertificate !== certificate)
    certificate = certificate.issuerCertificate
  const content = certificate.raw?.toString('base64') ?? ''
  return line.authorized && tls.rootCertificates.some((root) => contentOf(root).includes(content))
}

async function certificatesOfSystem(): Promise<string[]> {
  // Newer versions of Node ask the system themselves.
  const { getCACertificates } = tls as { getCACertificates?(type: 'system'): string[] }
  if (getCACertificates) return getCACertificates('system')
  if (process.platform === 'darwin') return inPem(await ask('security', ...ofMac))
  if (process.platform === 'win32') return inPem(await ask('powershell', '-NoProfile', '-Command', ofWindows))
  for (const path of [process.env.SSL_CERT_FILE, ...ofLinux])
    if (path) {
      const text = await readFile(path, 'utf8').catch(() => '')
      if (text) return inPem(text)
    }
  return []
}

const ofLinux = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
]
/** Only an administrator adds to this one. */
const ofMac = ['find-certificate', '-a', '-p', '/Library/Keychains/System.keychain']
const ofWindows = `Get-ChildItem Cert:\\LocalMachine\\Root, Cert:\\CurrentUser\\Root | ForEach-Object {
  "-----BEGIN CERTIFICATE-----"; [Convert]::ToBase64String($_.RawData, 'InsertLineBreaks'); "-----END CERTIFICATE-----" }`

async function ask(program: string, ...args: string[]): Promise<string> {
  const { stdout } = await run(program, args, { timeout: 10_000, maxBuffer: 2 ** 25, windowsHide: true })
  return stdout
}

const inPem = (text: string): string[] =>
  text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []
