// Sets up what is missing, builds what is stale and opens the window.
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { hasDisplay, needBrowser } from './browser.mjs'
import { build } from './build.mjs'
import { prepare, root } from './setup.mjs'

// Whoever ends npm means us; it ends, and its signal reaches no further than the shell between us.
const parent = process.ppid
const watch = setInterval(() => {
  if (process.ppid === parent) return
  // Once: who then sees that something is not saved may go back to it.
  clearInterval(watch)
  process.kill(process.pid, 'SIGTERM')
}, 500).unref()

// First of all: nobody should hear of it after minutes of installing.
if (hasDisplay()) needBrowser()
await prepare()
await build()
const { start } = await import(pathToFileURL(join(root, 'build/host/main.js')).href)
await start()
