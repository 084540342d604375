// Imported before anything else: an older Node fails in our modules, and with a sentence that helps nobody.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(
    `Korrindal needs Node.js 20.19 or newer (https://nodejs.org); this is ${process.versions.node}.`,
  )
  process.exit(1)
}
