import type { AddressInfo, Server } from 'node:net'

/** Opens a server to this machine alone, on a free port where none is given. Answers its address. */
export function listenLocally(server: Server, port = 0): Promise<string> {
  return new Promise((listening, failed) => {
    server.once('error', (error: NodeJS.ErrnoException) => failed(portProblem(error, port)))
    server.listen(port, '127.0.0.1', () =>
      listening(`http://127.0.0.1:${(server.address() as AddressInfo).port}`),
    )
  })
}

function portProblem(error: NodeJS.ErrnoException, port: number): Error {
  if (error.code === 'EADDRINUSE') return new Error(`Port ${port} is already in use. Choose another one.`)
  if (error.code === 'EACCES') return new Error(`The system does not let Korrindal listen on port ${port}.`)
  return error
}
