/*
 * Holds publicSource to both sides of its work: a committed secret vanishes, and what is harmless
 * stays as it was. Most samples carry "•" where a secret goes; a test fills it in, then compares
 * the result with the sample holding the mark, or just looks for the secret. The second argument
 * is a path, which picks the rules for settings, translations or wholly secret files; without one
 * the text is treated as a program. The tests share no changing state, so their order is free.
 */
import { expect, test } from 'vitest'
import { publicSource } from './public-source'

/** One a line, as they stand in real repositories; "⏎" breaks a line. */
const ways = `
services:⏎  db:⏎    environment:⏎      POSTGRES_PASSWORD: •
environment:⏎  - POSTGRES_PASSWORD=•
MYSQL_ROOT_PASSWORD: "•"
kind: Secret⏎stringData:⏎  password: •
spring:⏎  datasource:⏎    password: •
jwt:⏎  secret: •
jwt:⏎  key: •
url: redis://:•@cache:6379
url: mongodb+srv://ana:•@cluster.a.test/shop
amqp://guest:•@mq
"Server=db;Database=shop;Uid=sa;Pwd=•;"
jdbc:mysql://db/shop?user=ana&password=•
jdbc:oracle:thin:scott/•@//db:1521/x
dsn := "ana:•@tcp(db:3306)/shop"
host=db user=ana password=• dbname=shop
machine a.test login ana password •
machine a.test⏎  login ana⏎  password •
db:5432:shop:ana:•
//registry.a.test/:_authToken=•
[pypi]⏎username = ana⏎password = •
[client]⏎user=root⏎password=•
aws_secret_access_key = •
secret_key = "•"
# the password is •
// password: •
// pw: •
/* login: ana / • */
// key for production •
<!-- admin password • -->
connect('db', 'ana', '•')
new Client('•')
const stripe = Stripe('•')
mysql.createConnection("db", "ana", "•")
psycopg2.connect("shop", "ana", "•")
ftp.login('ana', '•')
server.login("ana@a.test", "•")
authenticate("ana", "•")
createUser('ana', '•')
OpenAI("•")
ldap.bind('cn=admin', '•')
redis.auth('•')
redis-server --requirepass •
signIn('ana@a.test', '•')
bcrypt.compareSync(input, '•')
crypto.createCipheriv('aes-256-cbc', '•', iv)
Fernet(b'•')
AES.new(b"•", AES.MODE_ECB)
jwt.verify(token, "•")
new SecretKeySpec("•".getBytes(), "AES")
Algorithm.HMAC256("•")
Jwts.builder().signWith(SignatureAlgorithm.HS256, "•")
app.use(session({ secret: '•' }))
app.secret_key = '•'
SECRET_KEY = '•'
config.secret_key_base = "•"
Authorization: Basic •
curl -H "X-Api-Key: •" https://a.test
curl -u ana:• https://a.test
curl "https://a.test/?key=•"
wget --password=• https://a.test
sshpass -p • ssh a.test
export TOKEN=•
set TOKEN=•
$env:TOKEN = "•"
setx TOKEN •
ENV TOKEN=•
ARG TOKEN=•
heroku config:set API_KEY=•
docker build --build-arg TOKEN=• .
PGPASSWORD=• psql -h db
mongo -u ana -p • shop
az login -u ana -p •
<add name="Db" connectionString="Server=db;Password=•" />
<password>•</password>
<property name="hibernate.connection.password">•</property>
db.password=•
spring.datasource.password=•
{ "user": "ana", "pass": "•" }
auth: ['ana', '•']
auth: { user: 'ana', pass: '•' }
basicAuth('ana', '•')
headers.setBasicAuth("ana", "•")
Credentials.basic("ana", "•")
btoa('ana:•')
Buffer.from('ana:•').toString('base64')
'Bearer ' + '•'
headers={'X-Key': '•'}
headers: { 'X-Shop-Access': '•' }
DefaultEndpointsProtocol=https;AccountName=a;AccountKey=•
Endpoint=sb://a.test/;SharedAccessKey=•
private const KEY = "•";
const apikey = "•"
let k = "•"
const PASSPHRASE = \`•\`
passwd: •
String pwd = "•";
define("DB_PASSWORD", "•");
'password' => '•',
ENV['SECRET'] = '•'
os.environ["KEY"] = "•"
process.env.KEY = '•'
token: •
clientSecret: '•',
client_secret=•
oauth.consumerKey=•
webhook_secret: •
salt = "•"
encryptionKey: "•"
if (key === '•') next()
if password == "•":
INSERT INTO users VALUES (1, 'ana', '•');
ALTER USER ana IDENTIFIED BY '•';
GRANT ALL ON shop.* TO 'ana'@'%' IDENTIFIED BY '•';
`

// Three shapes of secret: mixed letters and digits, a word with a year, and 32 hex digits as a
// hash has them.
test.each(['q7Rt9vBx2LmZ4k', 'Sommer2024!', '9f86d081884c7d659a2feaa0c55ad015'])(
  'however %s is committed, nobody reads it',
  (secret) => {
    // The list is split before "⏎" becomes a line break, or samples of several lines would fall
    // apart. A new secret must not hold "$&" or "$$", which replaceAll reads as patterns.
    const written = ways
      .trim()
      .split('\n')
      .map((way) => way.replaceAll('•', secret).replaceAll('⏎', '\n'))
    // An empty list would pass the next check without testing anything.
    expect(written.length).toBeGreaterThan(100)
    // Comparing the leaking samples with an empty list, rather than counting them, makes a failure
    // show which ones leak.
    expect(written.filter((source) => publicSource(source).includes(secret))).toEqual([])
    // Counted from the filled-in text, since samples with "⏎" take several lines. Joined, the
    // samples also show that no replacement swallows a line break between neighbours.
    const lines = written.join('\n').split('\n').length
    expect(publicSource(written.join('\n')).split('\n')).toHaveLength(lines)
  },
)

test.each([
  'DriverManager.getConnection(url, "sa", "•");',
  'smtp.PlainAuth("", "ana@a.test", "•", "mail.a.test")',
  "'Basic ' + btoa('ana:•')",
  "await page.fill('#password', '•')",
  "await page.getByLabel('Password').fill('•')",
  'driver.findElement(By.id("password")).sendKeys("•");',
  'The admin password is •.',
  'Log in with password "•"',
])('%s holds a password, though it begins as a word', (source) => {
  // "Winter24" has 8 characters, and the mark tells that length. Comparing the whole text also
  // proves that quotes, names and the full stop around the password survive.
  const mark = '[secret: 8 characters, given in the code]'
  expect(publicSource(source.replace('•', 'Winter24'))).toBe(source.replace('•', mark))
})

test('in a file of settings a plain word is a value, too', () => {
  const file = 'db:\n  password: swordfish # for all\n  name: shop\n  type: password\n'
  const mark = '[secret: 9 characters, given in the code]'
  // Only the value under the name "password" goes. The remark behind it stays, and so does "type:
  // password", where the word is itself the value.
  expect(publicSource(file, 'config/app.yml')).toBe(file.replace('swordfish', mark))
  // One more ending after ".env" still counts as settings.
  expect(publicSource('POSTGRES_PASSWORD=swordfish', 'db.env.example')).toBe(`POSTGRES_PASSWORD=${mark}`)
  // Below [users] any name signs in, so "ana" needs no telling name. The password ends at the
  // comma, which keeps the role "staff".
  expect(publicSource('[users]\nana = swordfish, staff\n\n[urls]\n/ = anon', 'shiro.ini')).toBe(
    `[users]\nana = ${mark}, staff\n\n[urls]\n/ = anon`,
  )
  // A wholly secret file loses the text of every line, so even the remark "ours" has to go.
  expect(publicSource('# ours\n\ndb:5432:shop:ana:swordfish\n', 'home/.pgpass')).not.toMatch(/ours|swordfish/)
  // "of" names no secret, so "shop" can only vanish because of the path. The next loop has similar
  // paths that must not have this effect.
  for (const path of ['service-account-prod.json', 'config/credentials.json', '.docker/config.json'])
    expect(publicSource('{"of": "shop"}', path), path).not.toContain('shop')
  for (const path of ['package.json', '.docker/app.json', 'sample.env', 'chart/templates/secret.yaml'])
    expect(publicSource('{"of": "shop"}', path), path).toContain('shop')
})

test('a name that says which kind of secret is meant hides none', () => {
  const kinds = 'const (\n\tSecretOrg = "org"\n\tSecretShared = "shared"\n)'
  // The name SecretOrg ends with its own value "org", which therefore tells nothing new;
  // "swordfish" below does not repeat its name.
  expect(publicSource(kinds, 'constants/secret.go')).toBe(kinds)
  expect(publicSource('SecretOrg = "swordfish"')).not.toContain('swordfish')
})

test('a long number is a constant, unless it is a key', () => {
  const number = '0xe1c7f2a95b3d48066c81a99cb6592f3b'
  const constant = `Kind::Small => ${number},`
  expect(publicSource(constant, 'shop.rs')).toBe(constant)
  // The same digits become a key by the name aes_key, by quotes, or by growing from 32 to 48 hex
  // digits.
  for (const key of [
    `let aes_key: u128 = ${number};`,
    `sign("${number}")`,
    `sign(${number}9f86d081884c7d65)`,
  ])
    expect(publicSource(key, 'shop.rs')).not.toContain(number)
})

test('what translators write is no secret, but for keys', () => {
  const texts = '{ "password": "Mot de passe", "token": "Jeton" }'
  expect(publicSource(texts, 'src/locales/fr/auth.json')).toBe(texts)
  // The folder alone is not enough: ".ts" is no ending of a translation, so the usual rules for
  // names apply.
  expect(publicSource(texts, 'src/languages/fr.ts')).not.toBe(texts)
  // "map" names no secret; the value is found by its random look, which is checked in translations
  // as well.
  expect(publicSource('"map": "q7Rt9vBx2LmZ4k"', 'lang/fr.json')).not.toContain('q7Rt')
})

test.each([
  '{\n  "Jwt": {\n    "Issuer": "shop",\n    "Key": "•"\n  }\n}',
  '"JwtSettings": { "Issuer": "shop", "Key": "•" }',
  'authentication:\n  issuer: shop\n  key: •\nname: shop',
  '[jwt]\nissuer = shop\nkey = "•"',
])('the words that sign all tokens are a secret in %s', (settings) => {
  // Plain words, which do not look random. They have 25 characters, and a signing key is only
  // taken from 16 on.
  const words = 'this secret key signs all'
  const mark = '[secret: 25 characters, given in the code]'
  expect(publicSource(settings.replace('•', words), 'a.yml')).toBe(settings.replace('•', mark))
  // With the section renamed to "sorting", the same "key" no longer belongs to signing in and must
  // stay.
  const other = settings.replace(/jwt|authentication/i, 'sorting').replace('•', words)
  expect(publicSource(other, 'a.yml')).toBe(other)
})

// Digests, commit hashes and ids look as random as keys, and prose or names of algorithms hold the
// words that secrets are named by.
test.each([
  'const isGb18030FourByteTail = readUInt16LE(h264_1080p30) // GHSA-75VM-9G8F-99J4',
  'image: node@sha256:9f86d081884c7d659a2feaa0c55ad0159f86d081884c7d659a2feaa0c55ad015',
  'uses: actions/checkout@11bd71901bbe5b1630ceea73d27597364c9af683',
  '"integrity": "sha512-8Yk3nPd5JsQ7Rt9vBx2LmZ4kq7Rt9vBx2LmZ4k=="',
  "id: '808989fd-3a6e-4af2-b607-737323a176f6', isOver18?: boolean",
  'The password is sha256-hashed, the passphrase is required. Sign in with password authentication.',
  "fill('#password', 'password') // btoa('data:text')",
  'class AeadAes256CbcHmac256Algorithm {} SQL_Latin1_General_CP1250_CS_AS',
])('%s has no secret', (source) => {
  expect(publicSource(source)).toBe(source)
})

test('a whole key in one line is a secret, whatever it is called, and a picture is none', () => {
  // Computed rather than drawn at random, so each run tests the same key. 300 bytes give 400
  // characters, well above the 119 that a long run needs.
  const key = Buffer.from(
    Array.from({ length: 300 }, (_, at) => (at * 7919 + (at >> 3) * 104729) & 255),
  ).toString('base64')
  // Looking for the first 60 characters also catches a key of which only the end was hidden.
  for (const source of [`tls.key: ${key}`, `const signer = "${key}"`, `<D>${key}</D>`])
    expect(publicSource(source, 'a.yml')).not.toContain(key.slice(0, 60))
  // The same characters stay after ";base64,", where a long run may not begin.
  const picture = `src="data:image/png;base64,${key}"`
  expect(publicSource(picture)).toBe(picture)
})

test('deeply indented settings take no time', () => {
  const begun = performance.now()
  // Repeated indentation and, below, 100,000 spaces are input on which a pattern that backtracks
  // takes far longer with each added space. Only the time counts here, one second for all three
  // calls.
  for (const depth of [8, 16])
    publicSource(`token = {\n${`${' '.repeat(depth)}name = "value"\n`.repeat(14)}}`, 'settings.py')
  publicSource(`name: a${' '.repeat(100_000)}b`, 'a.yml')
  expect(performance.now() - begun).toBeLessThan(1000)
})

test('a password in an address may have an @', () => {
  // The password is "Pa@REST": ending it at the first "@" would leave "REST" readable.
  expect(publicSource('url = "postgres://ana:Pa@REST@db/shop"')).not.toMatch(/Pa|REST/)
})
