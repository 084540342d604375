import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The path of the database server that runs generated SQL in tests, or undefined. */
export const findMariaDb = () =>
  [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
    .map((folder) => join(folder, 'mariadbd'))
    .find((path) => existsSync(path))
