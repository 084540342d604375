import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'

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

export async function sendFile(response: ServerResponse, path: string) {
  const content = await readFile(path).catch(() => null)
  if (!content) return response.writeHead(404, { 'cache-control': 'no-store' }).end()
  response.writeHead(200, {
    'content-type': types[extname(path)] ?? 'application/octet-stream',
    'content-length': content.length,
  })
  return response.end(content)
}

/** A file that the built page asks for, and none outside of its folder. */
export async function sendPageFile(response: ServerResponse, folder: string, pathname: string) {
  const path = normalize(join(folder, decodeURIComponent(pathname)))
  if (!path.startsWith(folder + sep)) return response.writeHead(404).end()
  // Bundled files carry their content's hash in their names.
  response.setHeader('cache-control', 'public, max-age=31536000, immutable')
  return sendFile(response, path)
}
