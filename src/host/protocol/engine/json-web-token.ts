import { createPrivateKey, createSecretKey } from 'node:crypto'
import { CompactSign } from 'jose'
import { isRecord } from '../../../base/record'

/** Signs the payload as it was typed: read as JSON, a long id would come out as another one. */
export async function signedToken(fields: Record<string, unknown>): Promise<string> {
  const text = (name: string) => String(fields[name] ?? '').trim()
  const claims = (name: string) => {
    const read: unknown = JSON.parse(text(name) || '{}')
    if (!isRecord(read)) throw new Error(`The ${name} of a token is a JSON object.`)
    return read
  }
  claims('payload')
  const alg = text('algorithm')
  const key = alg.startsWith('HS')
    ? createSecretKey(String(fields.secret), fields.isSecretBase64Encoded ? 'base64' : 'utf8')
    : createPrivateKey(text('privateKey'))
  return new CompactSign(Buffer.from(text('payload') || '{}'))
    .setProtectedHeader({ ...claims('header'), alg })
    .sign(key)
}
