import { create } from 'zustand'
import { granted } from '../../bridge/answers'
import type { DevMcpHttpStatus, HttpStartOptions } from '../../bridge/services/dev-mcp'

/** The server for agents that come over HTTP, as the host last told of it. */
export const useMcpServer = create<DevMcpHttpStatus>()(() => ({ running: false }))

const show = ({ status }: { status: DevMcpHttpStatus }) => useMcpServer.setState(status, true)

/** Asks the host: the server may run since before this page. */
export async function findMcpServer(): Promise<DevMcpHttpStatus> {
  show(granted(await window.devmcpApi!.httpStatus()))
  return useMcpServer.getState()
}

export const startMcpServer = async (options: HttpStartOptions): Promise<void> =>
  show(granted(await window.devmcpApi!.httpStart(options)))

export const stopMcpServer = async (): Promise<void> => show(granted(await window.devmcpApi!.httpStop()))
