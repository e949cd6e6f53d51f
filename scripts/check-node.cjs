// Loaded before the script itself, whose syntax an old Node.js cannot read.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`\nOrvo needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  process.exit(1)
}
