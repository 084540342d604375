/*
 * Runs `programOverview` on small programs written to fresh temporary folders, and compares the
 * folder tree and code excerpts it returns with exact text.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { programOverview } from './program-overview'

test('whoever gets to know a program sees where its routers and middleware are put together', async () => {
  const root = mkdtempSync(join(tmpdir(), 'overview-'))
  // The only handler is a Go file, so `web/app.ts` stays out of both results, though its
  // `app.use(` would count in a JavaScript program.
  const files = {
    'main.go': 'package main\nfunc main() {\n\tr.Use(signedIn)\n\tv1 := r.Group("/v1")\n\torders.Add(v1)\n}',
    'orders/orders.go': 'package orders\nfunc Add(r *gin.RouterGroup) { r.GET("/orders", list) }',
    'web/app.ts': "app.use('/api', proxy)",
    'openapi.yaml': 'openapi: 3.0.0',
  }
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const { code, files: listed } = await programOverview(root, ['orders/orders.go'])
  expect(listed).toBe('./ main.go openapi.yaml\n  orders/ orders.go')
  // `orders.Add(v1)` is missing because for Go only `.Use(`, `.Group(`, `.Mount(` and
  // `.PathPrefix(` count.
  expect(code).toBe('--- main.go ---\n3: r.Use(signedIn)\n4: v1 := r.Group("/v1")')
})

test('of a long file that says who may call, whole lines are shown, and exceptions from its end', async () => {
  const root = mkdtempSync(join(tmpdir(), 'overview-'))
  // Ninety lines of some 39 characters exceed the 2200 shown of one such file, which forces a cut.
  const rules = Array.from({ length: 90 }, (_, at) => `    rules.add("/part/${at}/**", signedIn);`)
  const text = [
    'class Security {',
    '  void rules(HttpSecurity http) {',
    ...rules,
    '    open("/health").permitAll();',
  ]
  writeFileSync(join(root, 'Security.java'), text.join('\n'))
  const { code } = await programOverview(root, ['Security.java'])
  const shown = code.split('\n').slice(1)
  expect(shown.slice(-2)).toEqual(['…', text.at(-1)])
  // The excerpt starts at the `HttpSecurity` line, index 1; without the last two entries, n shown
  // lines match indexes 1 to n - 2.
  expect(shown.slice(0, -2)).toEqual(text.slice(1, shown.length - 1))
})
