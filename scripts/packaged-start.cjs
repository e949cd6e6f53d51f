// What "node FOLDER" runs in a packaged application. An old Node.js cannot even read the application's own files.
require('./check-node.cjs')
import('./dist/main/index.js')
