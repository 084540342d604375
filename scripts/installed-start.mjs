// Starts an installed Korrindal: `node korrindal`, with the name of the folder that this file lies in.
import './node-version.mjs'
import { readFileSync } from 'node:fs'

const versions = new URL('versions/', import.meta.url)
const current = readFileSync(new URL('current', versions), 'utf8').trim()
const { start } = await import(new URL(`${current}/host/main.js`, versions).href)
await start()
