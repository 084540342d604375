import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const find = (program) =>
  [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
    .map((folder) => join(folder, program))
    .find((path) => existsSync(path))

/**
 * The path of the database server that runs generated SQL in tests, or undefined. A new database needs
 * `my_print_defaults` too, which Debian packs with the client.
 */
export const findMariaDb = () => find('my_print_defaults') && find('mariadbd')
