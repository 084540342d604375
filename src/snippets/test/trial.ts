/*
 * Generates a program for a case, runs it, and compares what reached the server with what the case
 * expects. All runs share one folder, one server, one upload file and at most one browser; a
 * folder for each target and case and an id in the base URL keep them apart. Callers ask canRun
 * and refuses first, because trying a case checks neither, and close only after the last run, as
 * that removes the files.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { generate } from '../generate'
import { type Case, type Expected, uploaded } from './cases'
import { differences } from './differences'
import { pageFiles, startBrowser } from './in-browser'
import { answer, startReceivingServer } from './receiving-server'
import { type Ending, runCommand } from './run-command'
import { toolchains } from './toolchains'

/** Builds and runs samples against a server that keeps what they send. */
export async function startTrial(browserPath?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-samples-'))
  const server = await startReceivingServer(folder)
  writeFiles(folder, pageFiles)
  writeFileSync(uploaded.path, uploaded.content)
  const browser = browserPath ? await startBrowser(browserPath, server.origin) : undefined

  /** @param enough ends the program once it has printed this */
  async function run(target: string, name: string, program: string, enough?: string): Promise<Ending> {
    const place = `${target.replace('/', '-')}/${name}`
    const toolchain = toolchains[target]
    if (!toolchain) {
      writeFiles(join(folder, place), { 'program.js': program })
      // Only the jQuery program is loaded as a classic script; others without a toolchain are
      // imported as modules. canRun has to have said yes, since there may be no browser.
      return browser!.run(`/${place}/program.js`, target !== 'javascript/jquery')
    }
    const { file, command, beside, adapt = [] } = toolchain
    // What a reader has to do before the program runs.
    const filledIn = program.replaceAll('/tmp/file.bin', uploaded.path)
    const adapted = adapt.reduce((text, [pattern, words]) => text.replace(pattern, words), filledIn)
    writeFiles(join(folder, place), { ...beside, [file]: adapted })
    return runCommand(command, join(folder, place), { UPLOAD: uploaded.path }, enough)
  }

  return {
    folder,
    async canRun(target: string): Promise<boolean> {
      const toolchain = toolchains[target]
      if (!toolchain) return target.startsWith('javascript/') && browser !== undefined
      return (await runCommand(toolchain.probe, folder)).code === 0
    },
    refuses: (target: string, { name }: Case) =>
      // The cookies of a page are its browser's.
      target.startsWith('javascript/') ? name === 'cookie' : toolchains[target]?.refuses?.test(name) === true,
    /** What is wrong with the target's program for the case: nothing, if all is well. */
    async try(target: string, { name, request, expected, answer: status = 200 }: Case): Promise<string[]> {
      const [language, client] = target.split('/') as [string, string]
      // The status comes first because the server reads it from the front of the id: a request
      // below "/run/418-node-fetch-get" is answered with 418.
      const id = `${status}-${language}-${client}-${name}`
      const program = generate({
        language,
        client,
        request: { ...request, baseUrl: `${server.origin}/run/${id}` },
      })
      const { code, output, errors } = await run(target, name, program)
      const sent = toolchains[target]?.ignoresFileName ? withNamesOfPaths(expected) : expected
      // Read only after the run has ended, when the requests it waited for have been recorded.
      const problems = differences(sent, server.receivedBy(id))
      if (status === 418) {
        // Either sign is enough: a code other than 0, or the status named in the errors.
        if (code === 0 && !errors.includes('418')) problems.push('the program does not tell of the refusal')
      } else {
        if (code !== 0) problems.push(`it ended with ${code}`)
        // An answer to HEAD has no body, so there is nothing to print.
        if (status === 200 && expected.method !== 'HEAD' && !output.includes(answer))
          problems.push(`it printed ${JSON.stringify(output)}`)
      }
      // Errors alone, such as a compiler's warnings, are no problem. They are added to explain one
      // that was found, cut to the last 2000 characters.
      return problems.length > 0 && errors ? [...problems, errors.slice(-2000)] : problems
    },
    /** Whether the target's program prints what arrives of an answer without an end. */
    async listens(target: string): Promise<boolean> {
      const [language, client] = target.split('/') as [string, string]
      const place = { method: 'GET', baseUrl: server.origin, path: '/events' }
      const request = { ...place, parameters: [], headers: [], security: [], timeoutMs: 0 }
      // The stream does not end, so a command is stopped once it has printed the answer. Its exit
      // code then tells nothing, and only the output counts.
      const { output } = await run(target, 'events', generate({ language, client, request }), answer)
      return output.includes(answer)
    },
    async close() {
      await browser?.close()
      server.close()
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
      rmSync(uploaded.path, { force: true })
    },
  }
}

/**
 * Builds new objects instead of changing the case, which other targets use too. Without parts the
 * member stays undefined, and the comparison skips it.
 */
const withNamesOfPaths = ({ parts, ...expected }: Expected): Expected => ({
  ...expected,
  parts: parts?.map(({ file, ...part }) => ({
    ...part,
    ...(file && { file: { ...file, name: basename(uploaded.path) } }),
  })),
})

function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const path = join(folder, name)
    // A name may hold folders, as ".cargo/config.toml" does.
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
}
