/*
 * Registers the host's services and connects those that need each other. Conversations are handed
 * to records, records to documents, and the documents then tell the AI tools and the terminal
 * which path is active. The order of the calls follows these dependencies, so a service that takes
 * another's result must stay below it. Protocol and scenario requests share one engine.
 */
import { serveAccount } from './account/serve-account'
import { serveAi } from './ai/serve-ai'
import { serveAiTools } from './ai/serve-ai-tools'
import { serveCloudHosting } from './cloud-hosting/serve-cloud-hosting'
import { serveCodeScan } from './codescan/serve-code-scan'
import { serveConversations } from './conversations/serve-conversations'
import { serveDatabase } from './database/serve-database'
import { serveDevMcp } from './dev-mcp/serve-dev-mcp'
import { serveDocuments } from './documents/serve-documents'
import type { Host } from './host'
import { serveImport } from './import/serve-import'
import { serveMock } from './mock/serve-mock'
import { serveOAuth2 } from './oauth2/serve-oauth2'
import { RequestEngine } from './protocol/request-engine'
import { serveProtocol } from './protocol/serve-protocol'
import { readAhead } from './read-ahead'
import { serveRecords } from './records/serve-records'
import { serveReview } from './review/serve-review'
import { serveScenario } from './scenario/serve-scenario'
import { serveFolders } from './serve-folders'
import { serveKeptFiles } from './serve-kept-files'
import { serveWindow } from './serve-window'
import { serveLiveProtocols } from './sessions/serve-live-protocols'
import { serveSettings } from './settings/serve-settings'
import { serveTerminal } from './terminal/serve-terminal'
import { serveUpdates } from './updates/serve-updates'
import { serveVariables } from './variables/serve-variables'

/** Every service of the host. A service registers the channels that it answers. */
export async function serveAll(host: Host): Promise<void> {
  serveWindow(host)
  serveFolders(host)
  serveKeptFiles(host)
  serveSettings(host)
  serveAccount(host)
  const conversations = serveConversations(host)
  // Records get a callback instead of the conversations themselves, so removing folders there also
  // removes the conversations that belong to them.
  const records = serveRecords(host, (folders) => conversations.removeWith(folders))
  const documents = serveDocuments(host, records)
  readAhead(documents, records)
  const model = serveAi(host)
  // Passed as a function, because the active document changes: the path is looked up when it is
  // needed, not fixed at start.
  serveAiTools(host, () => documents.activePath())
  serveTerminal(host, () => documents.activePath())
  serveVariables(host)
  serveImport(host)
  const engine = new RequestEngine()
  // The engine is created here and not by one of its two users, so its end is tied to the host's
  // shutdown here as well.
  host.onShutdown(() => engine.end())
  serveProtocol(host, engine)
  serveScenario(host, engine)
  serveCodeScan(host, model)
  serveReview(host)
  serveLiveProtocols(host)
  serveOAuth2(host)
  serveCloudHosting(host)
  serveDatabase(host)
  // The argument is evaluated first, so the mock service is registered before the one that uses
  // its result.
  serveDevMcp(host, serveMock(host))
  // Awaited last: by then the services above have been called, and `serveAll` finishes when this
  // one does.
  await serveUpdates(host)
}
