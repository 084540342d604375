/*
 * Keeps a small sample file for each of several media types and picks one for a body or a field.
 * For a field, sampleFile settles only the type, from the schema or else from words in its name,
 * title and description, and returns a marker without bytes. The bytes and the file name are
 * looked up separately by media type. Types that the table lacks share the entry for octet-stream,
 * so a lookup has a result for them too. The table is filled once, when the module loads, from the
 * texts and base64 strings defined before it.
 */
import { bytesOf } from '../../base/base64'
import { mediaTypeOf } from '../../base/media-type'
import { type JsonObject, textOf } from '../../base/record'

/**
 * The stream's Length of 40 counts the characters from "BT" to "ET", without the line break after
 * them, so it has to change with that line. The text must stay ASCII, as places are counted in
 * characters but read as bytes, and must end with a line break, so that the table added after it
 * starts on a line of its own.
 */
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
  // The first object follows the nine characters of "%PDF-1.4" and its line break, so its entry is
  // "0000000009 00000 n " and a line break. The format wants exactly 20 bytes for each entry,
  // hence the space before the break. Entries belong to objects by their position alone: objects
  // have to be written in the order of their numbers, from 1 and without gaps.
  const places = [...text.matchAll(/^\d+ 0 obj/gm)].map(
    ({ index }) => `${String(index).padStart(10, '0')} 00000 n \n`,
  )
  // The five objects and the free entry with number 0, which starts the table, make 6.
  const count = places.length + 1
  const table = `xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}`
  // The table begins right where the text ends, so the length of the text is its place. Root names
  // object 1, which therefore has to stay the catalog.
  return `${text}${table}trailer<</Size ${count}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF\n`
}

/**
 * Base64 in pieces, joined with nothing between them. Their order matters, and padding may stand
 * only at the end of the last one.
 */
const png = [
  'iVBORw0KGgoAAAANSUhEUgAAAAgAAAAIAQMAAAD+wSzIAAAAA1BMVEUAqlXok8zCAAAAC0lEQVQI12NgQAUAABAAAaHFIcEA',
  'AAAASUVORK5CYII=',
].join('')
const jpeg = [
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAFA3PEY8MlBGQUZaVVBfeMiCeG5uePWvuZHI////////////////////////////',
  '////////////////////////2wBDAVVaWnhpeOuCguv/////////////////////////////////////////////////////',
  '////////////////////wAARCAAIAAgDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAL/xAAUEAEAAAAAAAAAAAAA',
  'AAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAAAQP/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCQAg//2Q==',
].join('')
const gif = 'R0lGODlhCAAIAPAAAACqVQAAACH5BAAAAAAALAAAAAAIAAgAAAIHhI+py+1dAAA7'
const webp = 'UklGRhwAAABXRUJQVlA4TBAAAAAvB8ABAAdQ1WhV/wMR0f8A'
const zip = [
  'UEsDBBQAAAAIAAAAIVoXerUGDQAAAAsAAAALAAAAZXhhbXBsZS50eHRzzFNIrUjMLchJ5QIAUEsBAhQAFAAAAAgAAAAhWhd6',
  'tQYNAAAACwAAAAsAAAAAAAAAAAAAAIABAAAAAGV4YW1wbGUudHh0UEsFBgAAAAABAAEAOQAAADYAAAAAAA==',
].join('')
const gzip = 'H4sIAAAAAAACA3PMU0itSMwtyEnlAgAXerUGCwAAAA=='
const wav = 'UklGRjQAAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YRAAAACAgICAgICAgICAgICAgICA'
/** A sheet with two columns. */
const xlsx = [
  'UEsDBBQAAAAIAAAAIVpuYbgN/gAAAC0CAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbK2RzU7DMBCEX8XytYqdckAIJe2BnyNw',
  'KA+w2JvEiv/kdUv69jhp4YAKXDit7JnZb2Q328lZdsBEJviWr0XNGXoVtPF9y193j9UNZ5TBa7DBY8uPSHy7aXbHiMRK1lPL',
  'h5zjrZSkBnRAIkT0RelCcpDLMfUyghqhR3lV19dSBZ/R5yrPO/imuccO9jazh6lcn3oktMTZ3ck4s1oOMVqjIBddHrz+RqnO',
  'BFGSi4cGE2lVDFxeJMzKz4Bz7rk8TDIa2Quk/ASuuORk5XtI41sIo/h9yYWWoeuMQh3U3pWIoJgQNA2I2VmxTOHA+NXf/MVM',
  'chnrfy7ytf+zh1y+e/MBUEsDBBQAAAAIAAAAIVqY2uuLrgAAACcBAAALAAAAX3JlbHMvLnJlbHONz8EOgjAMBuBXWXqXgQdj',
  'DIOLMeFq8AHmVgYB1mWbCm/vjmI8eGz69/vTsl7miT3Rh4GsgCLLgaFVpAdrBNzay+4ILERptZzIooAVA9RVecVJxnQS+sEF',
  'lgwbBPQxuhPnQfU4y5CRQ5s2HflZxjR6w51UozTI93l+4P7TgK3JGi3AN7oA1q4O/7Gp6waFZ1KPGW38UfGVSLL0BqOAZeIv',
  '8uOdaMwSCrwq+ebB6g1QSwMEFAAAAAgAAAAhWlouv1O8AAAAHAEAAA8AAAB4bC93b3JrYm9vay54bWyNj01OAzEMha8SeU8z',
  'ZYHQaGa6KUjdwwHMxNOJmtiRnZZyewKle1b+0/v83rC75uQupBaFR9huOnDEs4TIxxHe314fnsFZRQ6YhGmELzLYTcOn6OlD',
  '5OSanG2EtdbSe2/zShltI4W4XRbRjLWNevRWlDDYSlRz8o9d9+QzRoYbodf/MGRZ4kx7mc+ZuN4gSglrM29rLAbT8PvB/qpj',
  'zM30yxVzSdSS/CwPoQUFp31sjR7CFvw0+LvO36NN31BLAwQUAAAACAAAACFaWv2Ca7EAAAAoAQAAGgAAAHhsL19yZWxzL3dv',
  'cmtib29rLnhtbC5yZWxzjc/JCsJADAbgVxlyt2k9iEinXkToVeoDDNN0oZ2Fybj07R08iAUPnkLyky+kPD7NLO4UeHRWQpHl',
  'IMhq1462l3Btzps9CI7Ktmp2liQsxHCsygvNKqYVHkbPIhmWJQwx+gMi64GM4sx5sinpXDAqpjb06JWeVE+4zfMdhm8D1qao',
  'WwmhbgsQzeLpH9t13ajp5PTNkI0/TuDDhYkHophQFXqKEj4jxncpsqQCViWuPqxeUEsDBBQAAAAIAAAAIVqPrJE6zAAAAG0B',
  'AAAYAAAAeGwvd29ya3NoZWV0cy9zaGVldDEueG1sdVBBTsQwDPxK5DvrtgeEUJIVCHHiBjzAas022sapEtOF35OuULVI7G08',
  'Hs/YtvuvOJmFcwlJHLS7BgxLn4YgBwfvb883d2CKkgw0JWEH31xg7+0p5WMZmdXUeSkORtX5HrH0I0cquzSz1M5HypG0lvmA',
  'Zc5Mw3koTtg1zS1GCgLenrknUvI2p5PJdY/K9it4aMGogyBTEH7VXPlQvFUfBovqLa4V9r/qx2tqoch/9ViTtrhui1vR4luL',
  'y6Vtd8X25VPoP1u8uAi3V/kfUEsBAhQAFAAAAAgAAAAhWm5huA3+AAAALQIAABMAAAAAAAAAAAAAAIABAAAAAFtDb250ZW50',
  'X1R5cGVzXS54bWxQSwECFAAUAAAACAAAACFamNrri64AAAAnAQAACwAAAAAAAAAAAAAAgAEvAQAAX3JlbHMvLnJlbHNQSwEC',
  'FAAUAAAACAAAACFaWi6/U7wAAAAcAQAADwAAAAAAAAAAAAAAgAEGAgAAeGwvd29ya2Jvb2sueG1sUEsBAhQAFAAAAAgAAAAh',
  'Wlr9gmuxAAAAKAEAABoAAAAAAAAAAAAAAIAB7wIAAHhsL19yZWxzL3dvcmtib29rLnhtbC5yZWxzUEsBAhQAFAAAAAgAAAAh',
  'Wo+skTrMAAAAbQEAABgAAAAAAAAAAAAAAIAB2AMAAHhsL3dvcmtzaGVldHMvc2hlZXQxLnhtbFBLBQYAAAAABQAFAEUBAADa',
  'BAAAAAA=',
].join('')

/**
 * Both the table of files and the list of words use this. If the two differed, a field called
 * "excel" would get a type without an entry, and with it the bytes of the octet-stream sample.
 */
const sheetType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

/** Its characters are all ASCII. */
const plain = (text: string) => Uint8Array.from(text, (sign) => sign.charCodeAt(0))

/** The smallest files of their kinds that programs can open, and the names that they end with. */
const files: Record<string, [extension: string, bytes: Uint8Array<ArrayBuffer>]> = {
  'application/pdf': ['pdf', plain(withPlaces(pdf))],
  'application/zip': ['zip', bytesOf(zip)],
  'application/x-zip-compressed': ['zip', bytesOf(zip)],
  'application/gzip': ['gz', bytesOf(gzip)],
  'application/x-gzip': ['gz', bytesOf(gzip)],
  'application/octet-stream': ['bin', plain('An example\n')],
  'audio/wav': ['wav', bytesOf(wav)],
  'image/png': ['png', bytesOf(png)],
  'image/*': ['png', bytesOf(png)],
  'image/jpeg': ['jpg', bytesOf(jpeg)],
  'image/jpg': ['jpg', bytesOf(jpeg)],
  'image/gif': ['gif', bytesOf(gif)],
  'image/webp': ['webp', bytesOf(webp)],
  'image/svg+xml': ['svg', plain('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>')],
  'text/csv': ['csv', plain('id,name\r\n1,Luna\r\n')],
  'text/plain': ['txt', plain('An example\n')],
  [sheetType]: ['xlsx', bytesOf(xlsx)],
}
/**
 * needsSample compares with this very object, so a copy would not do. Octet-stream and types
 * without an entry both lead here and count as needing no sample.
 */
const anyFile = files['application/octet-stream']!

/**
 * "video/mp4" has no entry and gets the name "file.bin" with a line of plain text as its bytes.
 */
const sampleOf = (mediaType: string) => files[mediaTypeOf(mediaType)] ?? anyFile

/** Whether a body of this type, which nobody describes, is a file rather than a text or a form. */
export const isFileType = (mediaType: string): boolean =>
  !/json|xml|yaml|text|form|script|graphql|\*\/\*/i.test(mediaType)

/** Whether only a program could write such a file. */
export const needsSample = (mediaType: string): boolean =>
  sampleOf(mediaType) !== anyFile && mediaTypeOf(mediaType) !== 'text/plain'

/** What stands for the bytes of a file of this kind. */
export const sampleBytes = (mediaType: string): Uint8Array<ArrayBuffer> => sampleOf(mediaType)[1]

/** Servers look at the end of a name, too. */
export const sampleFileName = (mediaType: string): string => `file.${sampleOf(mediaType)[0]}`

/** Stands for the bytes of a file, which no document holds. */
export interface SampleFile {
  /**
   * Tells the marker from an ordinary record: the value fitter hands it back as it is instead of
   * fitting its members to a schema.
   */
  __file: true
  /**
   * May be a type that the table lacks; the bytes are then those of the octet-stream entry.
   */
  contentType: string
}

/** What people call a file whose kind their document does not tell. */
const byWords: [RegExp, string][] = [
  [/jpe?g/i, 'image/jpeg'],
  [/image|photo|picture|avatar|logo|icon|thumbnail|screenshot|png/i, 'image/png'],
  [/pdf|invoice|receipt|contract|resume/i, 'application/pdf'],
  [/xlsx|excel/i, sheetType],
  [/csv|table|spreadsheet/i, 'text/csv'],
  [/zip|archive|bundle/i, 'application/zip'],
  [/audio|voice|sound|recording/i, 'audio/wav'],
]

/** The file for a field of this schema and name. */
export function sampleFile({ contentMediaType, title, description }: JsonObject, name: string): SampleFile {
  // Of several kinds the first one will do.
  const told = mediaTypeOf(textOf(contentMediaType).split(',', 1)[0]!)
  if (told === 'image/*') return { __file: true, contentType: 'image/png' }
  // Octet-stream and other wildcards say too little about the kind, so the words decide: a field
  // "invoice" declared as octet-stream becomes a PDF.
  if (told && told !== 'application/octet-stream' && !told.includes('*'))
    return { __file: true, contentType: told }
  const words = [name, title, description].map(textOf).join(' ')
  // The order of the list decides, not which of the three texts has the word: a field "invoice"
  // described as "Photo of the bill" becomes a PNG, because the line for images comes before the
  // one for PDF. Likewise "excel table" gives a sheet and not CSV.
  const [, contentType = 'application/octet-stream'] = byWords.find(([word]) => word.test(words)) ?? []
  return { __file: true, contentType }
}

/**
 * Looks at __file alone, and only the boolean true counts. Whoever builds such an object has to
 * set contentType as well, since the type guard promises it.
 */
export const isSampleFile = (value: unknown): value is SampleFile =>
  typeof value === 'object' && value !== null && '__file' in value && value.__file === true
