import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/** Nothing is painted before the page's script has set the theme: the other one would flash by. */
const paintAfterScript: Plugin = {
  name: 'paint-after-script',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
  },
}

// The page. The host and the window's script are bundled by scripts/build.mjs.
export default defineConfig({
  root: resolve(import.meta.dirname, 'src'),
  publicDir: false,
  plugins: [react(), paintAfterScript],
  worker: { format: 'es' },
  // A package that only a worker uses would be found late, and the page be loaded anew.
  optimizeDeps: { entries: ['*.html', '**/*.worker.ts'] },
  build: {
    outDir: resolve(import.meta.dirname, 'build/page'),
    emptyOutDir: true,
    target: 'es2023',
    // For older ones `:dir(rtl)` would become a list of languages.
    cssTarget: ['chrome123', 'firefox121', 'safari17.5'],
    chunkSizeWarningLimit: 10_000,
    reportCompressedSize: false,
    // A library's note to a compiler that we don't use.
    rolldownOptions: { checks: { moduleLevelDirective: false } },
  },
})
