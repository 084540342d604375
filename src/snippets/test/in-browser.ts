/*
 * Runs a program in a browser tab and reports its end in the same shape as that of a command. The
 * page is handed out as a file for the caller to put at the root of the origin, since each run
 * opens "/page.html" there before the program is called. One browser serves all runs until it is
 * closed, while each run has a tab and an ending of its own.
 */
import puppeteer from 'puppeteer-core'
import { uploaded } from './cases'
import type { Ending } from './run-command'

/** Where a page finds the libraries that the programs import, and how it calls a program that does not call itself. */
const page = `<!doctype html>
<script type="importmap">
  { "imports": {
    "axios": "/node_modules/axios/dist/esm/axios.js",
    "ofetch": "/node_modules/ofetch/dist/index.mjs",
    "destr": "/node_modules/destr/dist/index.mjs",
    "ufo": "/node_modules/ufo/dist/index.mjs"
  } }
</script>
<script src="/node_modules/jquery/dist/jquery.js"></script>
<script>
  async function callProgram(path, content) {
    const send = window.sendRequest ?? Object.values(await import(path))[0]
    if (/^\\w+\\(\\)\\.catch/m.test(await (await fetch(path)).text())) return new Promise((done) => setTimeout(done, 500, ''))
    const file = () => new File([content], 'up load.txt', { type: 'text/x-sample' })
    return send(...Array.from({ length: send.length }, file))
  }
</script>`

export const pageFiles = { 'page.html': page }

export async function startBrowser(executablePath: string, origin: string) {
  const browser = await puppeteer.launch({ executablePath, args: ['--no-sandbox'] })
  return {
    /** Runs a program that the server has under the path. */
    async run(path: string, isModule: boolean): Promise<Ending> {
      const tab = await browser.newPage()
      const ending: Ending = { code: 0, output: '', errors: '' }
      tab.on('console', (message) => {
        if (message.type() === 'error') ending.errors += message.text()
        else ending.output += message.text()
      })
      try {
        await tab.goto(`${origin}/page.html`)
        // A classic script has to be in the page before the call, because callProgram looks for
        // window.sendRequest first and imports the path only where that is absent.
        if (!isModule) await tab.addScriptTag({ url: path })
        // JSON.stringify turns both values into literals of the script, so a quote or a line end
        // in the content does not break it.
        const call = `callProgram(${JSON.stringify(path)}, ${JSON.stringify(uploaded.content)})`
        const returned = await tab.evaluate(call)
        ending.output += returned ?? ''
      } catch (error) {
        ending.code = 1
        ending.errors += error
      } finally {
        await tab.close()
      }
      return ending
    },
    close: () => browser.close(),
  }
}
