import { readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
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

/** What reads text in pictures asks for its parts by name, below "/text-recognition" (src/chat/composer). */
const textRecognition: Plugin = {
  name: 'text-recognition',
  configureServer({ middlewares }) {
    middlewares.use('/text-recognition', (request, response, next) => {
      const part = recognitionParts.find((path) => basename(path) === request.url?.slice(1))
      if (!part) return next()
      response.setHeader(
        'content-type',
        part.endsWith('.js') ? 'text/javascript' : 'application/octet-stream',
      )
      response.end(readFileSync(part))
    })
  },
  generateBundle() {
    for (const part of recognitionParts) {
      const fileName = `text-recognition/${basename(part)}`
      this.emitFile({ type: 'asset', fileName, source: readFileSync(part) })
    }
  },
}
const recognitionParts = [
  'tesseract.js/dist/worker.min.js',
  'tesseract.js-core/tesseract-core-simd-lstm.wasm.js',
  '@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz',
  '@tesseract.js-data/chi_sim/4.0.0_best_int/chi_sim.traineddata.gz',
].map((path) => resolve(import.meta.dirname, 'node_modules', path))

/** The code of all tools, for a page whose line may break (src/shell/fetch-all-code.ts). */
const codeList: Plugin = {
  name: 'code-list',
  generateBundle: {
    // Chunks of nothing but styles are gone by then.
    order: 'post',
    handler(_, bundle) {
      const wanted = Object.values(bundle).filter(
        (file) =>
          /^assets\/.*\.(js|css)$/.test(file.fileName) &&
          // Texts of other languages, and one worker that is larger than all tools together.
          !(file.type === 'chunk' && file.facadeModuleId?.includes('/locales/')) &&
          !file.fileName.includes('ts.worker'),
      )
      const source = JSON.stringify(wanted.map(({ fileName }) => fileName))
      this.emitFile({ type: 'asset', fileName: 'code.json', source })
    },
  },
}

// A library's note to a compiler that we don't use, and tables that tell users nothing.
const checks = { moduleLevelDirective: false, bundlerTimings: false }

// The page. The host and the window's script are bundled by scripts/build.mjs.
export default defineConfig({
  root: resolve(import.meta.dirname, 'src'),
  publicDir: false,
  resolve: {
    // The library works out which way a language runs from the browser's tables, which take longer to load than all else
    // that the first screen needs of it.
    alias: [{ find: /^\.\/is-rtl\.mjs$/, replacement: resolve(import.meta.dirname, 'src/ui-kit/is-rtl.ts') }],
  },
  plugins: [react(), paintAfterScript, textRecognition, codeList],
  worker: { format: 'es', rolldownOptions: { checks } },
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
    rolldownOptions: { checks },
  },
})
