/*
 * Loads a picture through `askPublicly` and returns it as a data URL, or throws.
 */
import { askPublicly } from './ask-publicly'

/**
 * The size comes to 20,971,520 bytes, the time to half a minute.
 */
const limits = { timeoutMs: 30_000, maxResponseSize: 20 * 2 ** 20 }

/** A picture of the web, as a data URL. */
export async function fetchPicture(address: string): Promise<string> {
  const { result } = await askPublicly(
    new URL(address),
    { accept: 'image/*', ...limits },
    new AbortController().signal,
  )
  const media = result?.response?.media
  if (!media?.startsWith('data:image/')) throw new Error('There is no picture.')
  return media
}
