import { storedTransport } from '../settings/stored-transport'
import { openFetch } from './open-fetch'

/** Fetches, and reads the answer before the line ends. */
export type Ask = <Result>(
  url: string | URL,
  options: RequestInit,
  read: (response: Response) => Promise<Result>,
) => Promise<Result>

/** For what the host itself wants of the network: it goes out as the user's requests do. */
export const askAsSet =
  (folder: string): Ask =>
  async (url, options, read) => {
    const way = await openFetch(new URL(url), await storedTransport(folder))
    try {
      return await read(await way.fetch(url, options))
    } finally {
      way.close()
    }
  }
