import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

export const htmlType = 'text/html; charset=utf-8'

const types: Record<string, string> = {
  '.html': htmlType,
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/** Sends the content of an answer. */
export type Send = (response: ServerResponse, content: string | Buffer) => unknown

export const sendPlain: Send = (response, content) =>
  response.setHeader('content-length', Buffer.byteLength(content)).end(content)

/** Over a long way packing takes less time than it saves. */
export const sendPacked: Send = async (response, content) => {
  if (!/\bgzip\b/.test(String(response.req.headers['accept-encoding']))) return sendPlain(response, content)
  response.setHeader('vary', 'accept-encoding').setHeader('content-encoding', 'gzip')
  return sendPlain(response, await promisify(gzip)(content, { level: 4 }))
}

export async function sendFile(response: ServerResponse, path: string, send = sendPlain) {
  const content = await readFile(path).catch(() => null)
  if (!content) return response.writeHead(404, { 'cache-control': 'no-store' }).end()
  response.setHeader('content-type', types[extname(path)] ?? 'application/octet-stream')
  return send(response, content)
}

/** A file that the built page asks for, and none outside of its folder. */
export async function sendPageFile(
  response: ServerResponse,
  folder: string,
  pathname: string,
  send = sendPlain,
) {
  const path = normalize(join(folder, decodeURIComponent(pathname)))
  if (!path.startsWith(folder + sep)) return response.writeHead(404).end()
  // Bundled files carry their content's hash in their names.
  response.setHeader('cache-control', 'public, max-age=31536000, immutable')
  return sendFile(response, path, send)
}
