import { createWorker, OEM } from 'tesseract.js'

const chinese = '[\\p{Script=Han}，。、；：？！（）《》“”]'
const spacesInChinese = new RegExp(`(?<=${chinese}) +(?=${chinese})`, 'gu')

/** Put there by vite.config.ts: the reader fetches its parts by these names. */
const parts = new URL('/text-recognition', location.href).href

/** What can be read in a picture, in English and Chinese. Nothing of it leaves the machine. */
export async function recognizeText(image: Blob): Promise<string> {
  const reader = await createWorker(['eng', 'chi_sim'], OEM.LSTM_ONLY, {
    workerPath: `${parts}/worker.min.js`,
    corePath: `${parts}/tesseract-core-simd-lstm.wasm.js`,
    langPath: parts,
    workerBlobURL: false,
    cacheMethod: 'none',
  })
  try {
    const { data } = await reader.recognize(image)
    // It sets Chinese characters apart like words.
    return data.text.replace(spacesInChinese, '').trim()
  } finally {
    void reader.terminate()
  }
}
