import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// The page. The host and the window's script are bundled by scripts/build.mjs.
export default defineConfig({
  root: resolve(import.meta.dirname, 'src'),
  publicDir: false,
  plugins: [react()],
  worker: { format: 'es' },
  build: {
    outDir: resolve(import.meta.dirname, 'build/page'),
    emptyOutDir: true,
    target: 'es2023',
    chunkSizeWarningLimit: 10_000,
    reportCompressedSize: false,
  },
})
