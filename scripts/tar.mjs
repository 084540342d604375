import { join } from 'node:path'

/** The system's own: other programs bring one to Windows that takes "C:" for the name of a machine. */
export const tar =
  process.platform === 'win32' ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar'
