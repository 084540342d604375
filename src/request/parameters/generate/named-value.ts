/*
 * Makes plausible texts with faker from two tables, one keyed by format and one by words in a
 * parameter's name. A known format wins; otherwise the name is cut into tokens and the rows are
 * tried from top to bottom, so their order is part of the logic. Undefined tells the caller that
 * neither suggests anything.
 */
import type { Faker } from '@faker-js/faker'

/**
 * Counted back from the present unless the generator has a reference date, so a seed alone does
 * not make these repeat.
 */
const recentDay = (fake: Faker) => fake.date.recent({ days: 30 }).toISOString()

const byFormat: Record<string, (fake: Faker) => string> = {
  email: (fake) => fake.internet.email(),
  uuid: (fake) => fake.string.uuid(),
  uri: (fake) => fake.internet.url(),
  'uri-reference': (fake) => fake.internet.url(),
  hostname: (fake) => fake.internet.domainName(),
  ipv4: (fake) => fake.internet.ipv4(),
  ipv6: (fake) => fake.internet.ipv6(),
  // The first ten characters of an ISO moment are its day.
  date: (fake) => recentDay(fake).slice(0, 10),
  'date-time': recentDay,
  // Characters 11 to 18 of the ISO moment are hours, minutes and seconds. The cut drops the
  // milliseconds along with the Z, which is put back because the format wants an offset:
  // "07:08:09Z".
  time: (fake) => `${fake.date.recent({ days: 1 }).toISOString().slice(11, 19)}Z`,
  password: (fake) => fake.internet.password({ length: 14, memorable: false }),
}

/**
 * The test for the name "q" lists these very texts, so a new one has to be added there as well.
 */
const searches = [
  'laptop',
  'coffee',
  'openapi',
  'developer tools',
  'wireless headphones',
  'running shoes',
  'travel backpack',
]

const lettersAndDigits = 'abcdefghijklmnopqrstuvwxyz0123456789'

/** Words in a parameter's name, and what they promise. The first that occurs decides. */
const byName: [words: string, value: (fake: Faker, tokens: string[]) => string][] = [
  ['tag tags label labels', (fake) => fake.word.noun({ length: { min: 3, max: 8 } })],
  ['uuid guid', (fake) => fake.string.uuid()],
  // These stand for a whole word.
  ['=id =identifier =key', (fake) => `usr_${fake.string.fromCharacters(lettersAndDigits, 10)}`],
  ['firstname givenname', (fake) => fake.person.firstName()],
  ['lastname surname familyname', (fake) => fake.person.lastName()],
  ['fullname displayname username', (fake) => fake.person.fullName()],
  ['email mail', (fake) => fake.internet.email()],
  ['phone mobile telephone', (fake) => fake.phone.number()],
  ['url uri website homepage link', (fake) => fake.internet.url()],
  [
    'country countrycode',
    (fake, tokens) =>
      tokens.some((token) => token.includes('code')) ? fake.location.countryCode() : fake.location.country(),
  ],
  ['city', (fake) => fake.location.city()],
  ['state province region', (fake) => fake.location.state()],
  ['zip zipcode postalcode postcode', (fake) => fake.location.zipCode()],
  ['street address', (fake) => fake.location.streetAddress()],
  ['company organization organisation', (fake) => fake.company.name()],
  ['job title position role', (fake) => fake.person.jobTitle()],
  ['token accesstoken refreshtoken apikey secret secretkey', (fake) => fake.string.alphanumeric(32)],
  ['search query keyword q', (fake) => fake.helpers.arrayElement(searches)],
  ['slug', (fake) => fake.helpers.slugify(fake.commerce.productName()).toLowerCase()],
  ['product productname item', (fake) => fake.commerce.productName()],
  ['description summary', (fake) => fake.commerce.productDescription()],
  ['price amount cost total balance', (fake) => fake.commerce.price({ min: 10, max: 500 })],
  ['date birthday birthdate createdat updatedat deletedat timestamp', recentDay],
  ['message comment note text', (fake) => fake.lorem.sentence({ min: 5, max: 12 })],
]

/** A text that its format, or the parameter's name, suggests. */
export function namedValue(format: unknown, name: string, fake: Faker): string | undefined {
  // Object.hasOwn keeps an inherited name such as "constructor" from being called as if it were a
  // format. A format missing from the table, such as "binary", leaves the decision to the name.
  if (typeof format === 'string' && Object.hasOwn(byFormat, format)) return byFormat[format]!(fake)
  // "filter[createdAt]" becomes "filter" and "createdat"; the empty piece after the bracket is
  // dropped. Capitals do not split a word, which is why the table spells its words together and in
  // lower case.
  const tokens = name
    .trim()
    .toLowerCase()
    .split(/[\s_./:[\]{}-]+/)
    .filter(Boolean)
  // A word marked with "=" must equal a token, or "width" would pass for an id. Others may occur
  // anywhere inside one, so "createdat" is also found in "usercreatedat".
  const isMeant = (word: string) =>
    word.startsWith('=') ? tokens.includes(word.slice(1)) : tokens.some((token) => token.includes(word))
  // The first matching row decides: "email_address" gives an email, since that row stands above
  // "street address", and "product_id" gives an id. The tokens are passed on for the country row,
  // where "country_code" gives a code and "country" a name. Without a match the result is
  // undefined.
  return byName.find(([words]) => words.split(' ').some(isMeant))?.[1](fake, tokens)
}
