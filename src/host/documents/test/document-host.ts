// A host of its own process, so that a test can kill it: `node document-host.js <data folder>`.
import type { FromWindow } from '../../../bridge/line'
import { serveConversations } from '../../conversations/serve-conversations'
import { Host } from '../../host'
import { readAhead } from '../../read-ahead'
import { serveRecords } from '../../records/serve-records'
import type { Shell } from '../../shell'
import { serveVariables } from '../../variables/serve-variables'
import { serveDocuments } from '../serve-documents'

const host = new Host(process.argv[2]!, {} as Shell)
const records = serveRecords(host)
readAhead(serveDocuments(host, records), records)
serveConversations(host)
serveVariables(host)
const window = host.connect((message) => process.send!(message))
process.on('message', (message) => void window.receive(message as FromWindow))
process.on('disconnect', () => process.exit())
process.send!('ready')
