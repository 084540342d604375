// An MCP server on standard input and output. `--with-child` also starts a program that stays until it is ended, and
// tells its process id in the resource "process://child".
import { spawn } from 'node:child_process'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { ReadResourceRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { createMcpServer } from './mcp-server.mjs'

const server = createMcpServer()
if (process.argv.includes('--with-child')) {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' })
  server.setRequestHandler(ReadResourceRequestSchema, ({ params: { uri } }) => ({
    contents: [
      { uri, text: JSON.stringify({ child: child.pid, cwd: process.cwd(), token: process.env.TOKEN }) },
    ],
  }))
}
await server.connect(new StdioServerTransport())
