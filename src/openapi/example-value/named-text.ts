import { textOf } from '../../base/record'
import { formatSamples } from './format-samples'

const moment = formatSamples.get('date-time')!

/** What a field holds, by the last words of its name. The first line that fits decides; further texts are shorter. */
const byName: [words: RegExp, ...texts: string[]][] = [
  [/\b(?:uuid|guid)$/, formatSamples.get('uuid')!],
  [/\be ?mail(?: address)?$/, formatSamples.get('email')!],
  [/\b(?:(?:first|given) name|forename)$/, 'Anna'],
  [/\b(?:(?:last|family) name|surname)$/, 'Smith'],
  [/\b(?:(?:full|contact) name|author|owner|customer|recipient|sender|contact)$/, 'Anna Smith', 'Anna'],
  [/\b(?:user ?name|login|nick ?name|handle|user)$/, 'anna'],
  [/\bfile(?: ?name)?$/, 'report.pdf'],
  [/\b(?:host ?name|host|domain)$/, 'example.com'],
  [/\bip(?: address)?$/, '192.0.2.1'],
  [
    /\b(?:image|picture|photo|avatar|logo|icon|thumbnail)(?: (?:url|uri|link))?$/,
    'https://example.com/photo.jpg',
  ],
  [/\b(?:url|uri|link|href|website|homepage|webhook|callback|location)$/, 'https://example.com'],
  [/\b(?:phone|mobile|telephone|tel|fax)(?: number)?$/, '+1 202 555 0143', '2025550143'],
  [/\bcountry(?: code)?$/, 'Germany', 'DE', 'DEU'],
  [/\b(?:city|town)$/, 'Berlin'],
  [/\b(?:street|address)(?: line)?(?: \d)?$/, '12 Main Street'],
  [/\b(?:zip|postal|post)(?: ?code)?$/, '10115'],
  [/\b(?:language|locale|lang)(?: code)?$/, 'en', 'en-US'],
  [/\btime ?zone$/, 'Europe/Berlin', 'UTC'],
  [/\bcurrency(?: code)?$/, 'EUR'],
  [/\bcolou?r$/, 'green', '#00aa55', '00aa55'],
  [/\b(?:\w+ at|timestamp|date ?time)$/, moment, moment.slice(0, 10)],
  [/\b(?:date|day|birthday)$|^date of/, moment.slice(0, 10), moment],
  [/\bversion$/, '1.0.0', '1.0', '1'],
  [/\b(?:status|state)$/, 'active'],
  [/\b(?:title|subject|headline|heading|caption)$/, 'A good start'],
  [/\b(?:comment|message|note|remark|feedback|reply)$/, 'Thank you, that works.', 'Thank you'],
  [/\b(?:description|summary|text|body|content|bio|about|details|reason)$/, 'A few words on it.', 'A word'],
  [/\b(?:search|query|keyword|term|q)$/, 'coffee'],
  [/\b(?:mime|media|content) type$/, 'image/png'],
  // The header: whatever the server has.
  [/^accept$/, '*/*'],
  [/\bslug$/, 'a-good-start'],
  [/\b(?:path|folder|directory)$/, 'documents/report.pdf', 'documents'],
  [/\b(?:company|organi[sz]ation|vendor|brand|manufacturer)(?: name)?$/, 'Example Inc.', 'Example'],
  [
    /\b(?:sha\d*|hash|checksum|digest|commit)$/,
    '2fd4e1c67a2d28fced849ee1bb76e7391b93eb12',
    '9e107d9d372bb6826bd81d3542a419d6',
  ],
  [/\bbranch$/, 'main'],
  [/\b(?:tag|label|category|topic)$/, 'news'],
  [/\bisbn(?: 13)?$/, '9780306406157', '0306406152'],
  [/\biban$/, 'DE89370400440532013000'],
  [/\b(?:sku|article number)$/, 'TS-0042-M'],
  [/\bgenre$/, 'novel'],
  [/\brole$/, 'editor'],
  [/\bdepartment$/, 'Sales'],
  [/\b(?:job|position|occupation)$/, 'Engineer'],
  [/\bunit$/, 'kg'],
  [/\bname$/, 'Luna'],
]

/** What a number counts or measures, where nought would make no sense. */
const numbersByName: [words: RegExp, number: number][] = [
  [/\byear$/, Number(moment.slice(0, 4))],
  [/\bmonth$/, Number(moment.slice(5, 7))],
  [/\bday$/, Number(moment.slice(8, 10))],
  [/\bage$/, 30],
  [/\b(?:price|cost|amount|fee|salary)$/, 10],
  [/\b(?:quantity|page)$/, 1],
  [/\b(?:limit|page size|per page)$/, 20],
  [/\b(?:rating|star)$/, 4],
  [/\b(?:latitude|lat)$/, 52],
  [/\b(?:longitude|lng|lon)$/, 13],
]

export const numberFor = (name: string): number => {
  const words = wordsOf(name)
  return numbersByName.find(([pattern]) => pattern.test(words))?.[1] ?? 0
}

/** Texts that a field of this name may hold, the best first. */
export function textsFor(name: string, description: unknown): string[] {
  const words = wordsOf(name)
  const [, ...known] = byName.find(([pattern]) => pattern.test(words)) ?? []
  return [
    ...describedText(textOf(description)),
    ...known,
    ...identifiers(words),
    `Example ${words || 'text'}`,
  ]
}

/** "petIds" as "pet id": a list is named after what it holds. */
const wordsOf = (name: string): string =>
  name
    .replace(/^x-/i, '')
    .replace(/(?<=[\p{Ll}\d])(?=\p{Lu})/gu, ' ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .toLowerCase()
    .replace(/(?<=[^su])s$/, '')

function identifiers(words: string): string[] {
  const thing = /^(?:(.*) )?(?:id|key|identifier|code|number|ref)$/.exec(words)
  return thing ? [`${thing[1]?.split(' ').at(-1) ?? 'item'}-1`, '1001', 'A1'] : []
}

/** What an author gives as an example within the sentence: 'such as "Labrador"', "e.g. eu-west-1". */
function describedText(description: string): string[] {
  const [, , quoted, word] =
    /\b(?:e\.g\.,?|for example,?|such as|examples?:)\s*(?:(["'`])([^"'`\n]{1,60})\1|([\w/][\w./@+-]{0,40}\w))/i.exec(
      description.slice(0, 2000),
    ) ?? []
  const text = quoted ?? word
  return text === undefined ? [] : [text]
}
