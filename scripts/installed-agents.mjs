// Starts the MCP server of an installed Korrindal, of whatever version is there now: coding agents keep this path.
import { readFileSync } from 'node:fs'

const versions = new URL('versions/', import.meta.url)
const current = readFileSync(new URL('current', versions), 'utf8').trim()
await import(new URL(`${current}/dev-mcp/main.js`, versions).href)
