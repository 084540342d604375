/*
 * Gives `takenAway` settings of several proxies and expects the first parts that they cut off.
 */
import { expect, test } from 'vitest'
import { takenAway } from './proxies'

test.each([
  ['location /api/ {\n  proxy_set_header Host $host;\n  proxy_pass http://localhost:3000/;\n}', ['api']],
  ['location /api/ {\n  proxy_pass http://localhost:3000;\n}', []],
  ['location / { rewrite ^/api/(.*)$ /$1 break; }', ['api']],
  [String.raw`proxy: { '/api': { rewrite: (path) => path.replace(/^\/api/, '') } }`, ['api']],
  [`proxy: { '/api': { pathRewrite: { '^/api': '' } } }`, ['api']],
  [`proxy: { '/api': 'http://localhost:3000' }`, []],
  ['handle_path /api/* {\n  reverse_proxy localhost:3000\n}', ['api']],
  ['"Transforms": [{ "PathRemovePrefix": "/cars" }]', ['cars']],
  ['traefik.http.middlewares.cut.stripprefix.prefixes=/api', ['api']],
])('%s', (text, parts) => expect(takenAway(text)).toEqual(parts))
