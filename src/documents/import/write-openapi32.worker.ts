import { errorText } from '../../base/error-text'
import { writeOpenApi32 } from '../../openapi/import/write-openapi32'

export type WriteRequest = Parameters<typeof writeOpenApi32>
export type WriteAnswer = { value: string } | { error: string }

addEventListener('message', async ({ data }: MessageEvent<WriteRequest>) => {
  const answer = await writeOpenApi32(...data).then(
    (value): WriteAnswer => ({ value }),
    (error): WriteAnswer => ({ error: errorText(error) }),
  )
  postMessage(answer)
})
