// Bundles the page, the window's script and the host, when anything they are made of has changed.
import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { alone, prepare, root } from './setup.mjs'

/** Packages with files of their own, native or of grammars, which are loaded from beside the program. */
export const unbundled = ['@napi-rs/keyring', '@lydell/node-pty', '@vscode/tree-sitter-wasm']

const stamp = join(root, 'build', 'made-of')

/** Every source with its size and time of change: cheap to compute, different after any edit. */
function sources() {
  const files = readdirSync(join(root, 'src'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
  return [
    ...files,
    // The program tells its version.
    ...[
      'package.json',
      'package-lock.json',
      'vite.config.ts',
      'scripts/build.mjs',
      'scripts/browser.mjs',
      'scripts/one-owner.mjs',
    ].map((name) => join(root, name)),
  ]
    .map((path) => {
      const { size, mtimeMs } = statSync(path)
      return `${path} ${size} ${mtimeMs}`
    })
    .sort()
    .join('\n')
}

/** The program of the process that sends requests, and beside it the two halves of the one that runs their scripts. */
export async function buildEngine(outDir = join(root, 'build/engine')) {
  const scripts = 'src/host/protocol/script-realm'
  await buildProgram('src/host/protocol/engine/main.ts', outDir, [], { chunkFileNames: '[name]-[hash].js' })
  await Promise.all([
    buildProgram(`${scripts}/outside.ts`, join(outDir, 'scripts/outside'), [], {
      format: 'cjs',
      // A function that isn't strict could be found by those it calls.
      banner: "'use strict'",
    }),
    buildScript(`${scripts}/inside/main.ts`, join(outDir, 'scripts/inside'), 'main'),
  ])
}

/** The program of the threads that turn collections and commands into documents. */
export const buildConverter = (outDir = join(root, 'build/converter')) =>
  buildProgram('src/host/import/converter.ts', outDir)

/** The program that reads the source code of projects. */
export const buildSourceReader = (outDir = join(root, 'build/source-code')) =>
  buildProgram('src/source-code/main.ts', outDir)

/** The program of the process in which mocks run. */
export const buildMocks = (outDir = join(root, 'build/mock')) => buildProgram('src/host/mock/main.ts', outDir)

/** The program that coding agents start. */
export const buildDevMcp = (outDir = join(root, 'build/dev-mcp')) =>
  buildProgram('src/host/dev-mcp/main.ts', outDir, unbundled)

/** The program that tests a document from a command line: one file, which people download from the page. */
export async function buildSpecprobe(outDir = join(root, 'build/page/specprobe')) {
  await bundle({
    ssr: { noExternal: true },
    resolve: {
      alias: {
        './proxy-script': join(root, 'scripts/no-proxy-script.mjs'),
        './old-bundle': join(root, 'scripts/no-old-bundle.mjs'),
        './authenticator': join(root, 'scripts/no-signatures.mjs'),
      },
    },
    build: {
      outDir,
      emptyOutDir: true,
      target: 'node20',
      minify: true,
      license: { fileName: 'licences.md' },
      ssr: 'src/host/specprobe/main.ts',
      rolldownOptions: {
        output: {
          entryFileNames: 'specprobe.mjs',
          codeSplitting: false,
          // Else everybody on this machine could read its arguments, a token among them, in the list of processes.
          intro: "process.title = 'specprobe'",
        },
      },
    },
  })
  // Where the file goes, the licences of the packages in it have to go.
  const licences = join(outDir, 'licences.md')
  const text = readFileSync(licences, 'utf8').replaceAll('*/', '* /')
  appendFileSync(join(outDir, 'specprobe.mjs'), `/*\n${text}*/\n`)
  rmSync(licences)
}

/** Loaded only when something has to be built: a start mostly has nothing to do. */
const vite = () => import('vite')

/** Bundles something else than the page, which has a configuration of its own. */
const bundle = async ({ build, ...options }) =>
  (await vite()).build({
    configFile: false,
    root,
    logLevel: 'warn',
    publicDir: false,
    build: {
      ...build,
      rolldownOptions: {
        ...build.rolldownOptions,
        // What the page loads on demand, another program may need from the start.
        checks: { bundlerTimings: false, ineffectiveDynamicImport: false },
      },
    },
    ...options,
  })

/** What runs beside the host, so that it may take long. */
const buildProgram = (entry, outDir, external = [], output = {}) =>
  bundle({
    ssr: { noExternal: true, external },
    build: {
      outDir,
      emptyOutDir: true,
      target: 'node20',
      ssr: entry,
      rolldownOptions: {
        // Only who changes the library that runs scripts needs the first two; the third is Node's own.
        external: ['browserify', 'terser', 'internal/test/binding'],
        output: { entryFileNames: 'main.js', ...output },
      },
    },
  })

/** A script that runs as it stands, in a page or where there is nothing else. */
const buildScript = (entry, outDir, name) =>
  bundle({
    build: {
      outDir,
      emptyOutDir: true,
      target: 'es2023',
      lib: { entry, formats: ['iife'], name: 'korrindal', fileName: () => `${name}.js` },
    },
  })

/** `parts` names what to build; a development server builds no page. */
export async function build(parts = ['page', 'window', 'host', 'engine', 'devMcp']) {
  const wanted = `${parts}\n${sources()}`
  const isBuilt = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted
  if (isBuilt()) return
  await alone(async () => {
    if (!isBuilt()) await buildAnew(parts, wanted)
  })
}

async function buildAnew(parts, wanted) {
  console.log('Building…')
  // Removed first: a build that fails half-way must not count as made.
  rmSync(stamp, { force: true })
  const made = {
    engine: () => Promise.all([buildEngine(), buildConverter(), buildSourceReader(), buildMocks()]),
    devMcp: () => buildDevMcp(),
    page: async () => {
      await (await vite()).build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' })
      await made.specprobe()
    },
    specprobe: () => buildSpecprobe(),
    window: () =>
      Promise.all([
        buildScript('src/bridge/window-script.ts', 'build/window', 'bridge'),
        buildScript('src/bridge/cloud/opener.ts', 'build/cloud-hosting', 'opener'),
      ]),
    host: () =>
      bundle({
        ssr: { noExternal: true, external: unbundled },
        // Only downloads of browsers need that package, and we make none: half of the program, read at every start.
        resolve: { alias: { 'proxy-agent': join(root, 'scripts/no-proxy-agent.mjs') } },
        build: {
          outDir: 'build/host',
          target: 'node20',
          ssr: 'src/desktop/main.ts',
          // Side by side: the code finds the other programs from where it lies.
          rolldownOptions: {
            output: {
              entryFileNames: 'main.js',
              chunkFileNames: '[name]-[hash].js',
              // Each start reads it. The names stay, so that the log tells where something went wrong.
              minify: { compress: false, mangle: false, codegen: { removeWhitespace: true } },
            },
          },
        },
      }),
  }
  await Promise.all(parts.map((part) => made[part]()))
  writeFileSync(stamp, wanted)
}

if (import.meta.filename === process.argv[1]) {
  await prepare()
  await build()
}
