import { downloadFile } from '../../../platform/files/download'
import { AgentCardFieldTable } from '../agent-card-fields'
import canonicalize from './canonicalize.mjs?raw'
import readme from './readme.md?raw'
import server from './server.mjs?raw'
import { tar } from './tar'

const json = (value: unknown) => JSON.stringify(value, null, 2)

/** A small project that lets other agents talk to a service of the user's. */
export const a2aServerFiles = (agentName: string): Record<string, string> => ({
  'server.mjs': server,
  'canonicalize.mjs': `${canonicalize}\nexport const schema = ${JSON.stringify(AgentCardFieldTable)};\n`,
  'package.json': json({
    name: 'korrindal-a2a-server',
    private: true,
    type: 'module',
    engines: { node: '>=22' },
    scripts: { start: 'node server.mjs' },
    dependencies: {
      '@a2a-js/sdk': '1.3.0',
      '@grpc/grpc-js': '1.14.5',
      '@bufbuild/protobuf': '2.10.2',
      express: '5.1.0',
      jose: '6.2.3',
    },
  }),
  'agent-card.json': json({
    name: agentName || 'Korrindal Agent',
    description: 'A2A adapter for an HTTP business handler',
    version: '1.0.0',
    defaultInputModes: ['text/plain', 'application/json'],
    defaultOutputModes: ['text/plain', 'application/json'],
    skills: [
      {
        id: 'handle-message',
        name: 'Handle message',
        description: 'Process a message using the configured business handler',
        tags: ['api'],
      },
    ],
  }),
  'README.md': readme,
})

export function downloadA2AServer(agentName: string): void {
  downloadFile('korrindal-a2a-server.tar', tar(a2aServerFiles(agentName)), 'application/x-tar')
}
