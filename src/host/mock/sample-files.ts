import { mediaTypeOf } from '../../base/media-type'

const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R>>endobj
4 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
5 0 obj<</Length 40>>stream
BT /F 24 Tf 72 760 Td (An example) Tj ET
endstream endobj
`

/** Readers find the parts of a document by their places. */
function withPlaces(text: string): string {
  const places = [...text.matchAll(/^\d+ 0 obj/gm)].map(
    ({ index }) => `${String(index).padStart(10, '0')} 00000 n \n`,
  )
  const count = places.length + 1
  const table = `xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}`
  return `${text}${table}trailer<</Size ${count}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF\n`
}

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const gif = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
const emptyArchive = Buffer.concat([Buffer.from('PK\x05\x06', 'latin1'), Buffer.alloc(18)])

/** The smallest files of their kinds that programs can open. */
const files: Record<string, Buffer> = {
  'application/pdf': Buffer.from(withPlaces(pdf)),
  'application/zip': emptyArchive,
  'application/x-zip-compressed': emptyArchive,
  'image/png': Buffer.from(png, 'base64'),
  'image/*': Buffer.from(png, 'base64'),
  'image/gif': Buffer.from(gif, 'base64'),
  'image/svg+xml': Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>'),
  'text/csv': Buffer.from('id,name\r\n1,Luna\r\n'),
}

/** What stands for the bytes of a file of this kind; empty where any bytes will do. */
export const sampleBytes = (mediaType: string): Buffer => files[mediaTypeOf(mediaType)] ?? Buffer.alloc(0)
