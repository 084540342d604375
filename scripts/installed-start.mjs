// Starts an installed Korrindal: `node korrindal`, with the name of the folder that this file lies in.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Korrindal needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  process.exit(1)
}
const { start } = await import('./host/main.js')
await start()
