// Starts an installed Korrindal: `node korrindal`, with the name of the folder that this file lies in.
import './node-version.mjs'

const { start } = await import('./host/main.js')
await start()
