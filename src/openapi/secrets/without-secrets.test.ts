import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { asGivenInCode } from './stand-in'
import { publicMarkup } from './text'
import { secretsIn, withoutSecrets, withTheirParts } from './without-secrets'

/** As a key has some that look like words. */
const line = 'ZdpfcCbSxzwjrfQbcTavvOFPLFNZPfaiLSezXatOIVIbOgRvdHYKabcdefghijkl'
const locked = `-----BEGIN RSA PRIVATE KEY-----
Proc-Type: 4,ENCRYPTED
DEK-Info: AES-128-CBC,2AF2

${line}
${line}
-----END RSA PRIVATE KEY-----`
const pem = '-----BEGIN RSA PRIVATE KEY-----\nMIIEow\n-----END RSA PRIVATE KEY-----'

test.each([
  ['It answers 401 to Authorization: Bearer abc123.', 'It answers 401 to Authorization: Bearer [redacted]'],
  [`curl -H 'Cookie: sid=s%3Aabc; theme=dark' a.test`, `curl -H 'Cookie: [redacted]' a.test`],
  ['refused: Bearer k2J9dkcl20dkLL', 'refused: Bearer [redacted]'],
  ['My API key is 7f3a9c2b1d8e4f60.', 'My API key is [redacted].'],
  ['curl -H "X-Functions-Key: 99aabbccddeeff00"', 'curl -H "X-Functions-Key: [redacted]"'],
  ...['X-Idempotency-Key: 99aabbccddeeff00', 'The API key authorizationV2 is a word'].map((open) => [
    open,
    open,
  ]),
  [
    'wss://t0ken@live.test and db://me:pa%20ss@db.test/x',
    'wss://[redacted]@live.test and db://[redacted]@db.test/x',
  ],
  [
    'http://a.test/?page=2&api_key=abc&sig=h7Gf53kLmn0Q#x',
    'http://a.test/?page=2&api_key=[redacted]&sig=[redacted]#x',
  ],
  ["url: 'http://a.test/?token=abc1'", "url: 'http://a.test/?token=[redacted]'"],
  [
    'to https://hooks.chat.test/services/T0001/B0001/h7Gf53kLmn0Qh7Gf53kL now',
    'to https://hooks.chat.test/services/T0001/B0001/[redacted] now',
  ],
  [
    'at https://a.test/door/with/key/h7Gf53kLmn0Qh7Gf or /reset/me',
    'at https://a.test/door/with/key/[redacted] or /reset/me',
  ],
  [`My key is\n${pem}\nWhat now?`, 'My key is\n[redacted]\nWhat now?'],
  [`My key is\n${locked}\nWhat now?`, 'My key is\n[redacted]\nWhat now?'],
  // Whatever was read first of a long file.
  [`My key is\n${locked.slice(0, 170)}`, 'My key is\n[redacted]'],
  [`{"key": "${pem.replaceAll('\n', '\\n').replace('MIIEow', line).slice(0, 80)}`, '{"key": "[redacted]'],
  [
    '{"user":"ann","password":"correct \\"horse\\", battery","page":2}',
    '{"user":"ann","password":"[redacted]","page":2}',
  ],
  [
    '{"text":"{\\"token\\":\\"abc\\",\\"page\\":2}","to":"b"}',
    '{"text":"{\\"token\\":\\"[redacted]\\",\\"page\\":2}","to":"b"}',
  ],
  ['"set-cookie": [\n  "sid=abc"\n]', '"set-cookie": [\n  "[redacted]"\n]'],
  ['{"name": "X-Api-Key", "value": "abc"}', '{"name": "X-Api-Key", "value": "[redacted]"}'],
  ['{"secret": "cut o', '{"secret": "[redacted]'],
  // Only the whole of it could be what somebody fills in.
  ...['yourSw0rdfish', 'string99', `\${env}k4Rt9vBx`, '{{env}}k4Rt9vBx', '<env>k4Rt9vBx'].map((secret) => [
    `{"token":"${secret}"}`,
    '{"token":"[redacted]"}',
  ]),
  ['DB_HOST=db\nDB_PASS=swordfish\nLOG=all', 'DB_HOST=db\nDB_PASS=[redacted]\nLOG=all'],
  ['login:\n  password: hunter2\n  page: 2', 'login:\n  password: [redacted]\n  page: 2'],
  ['run --token hunter2 --page 2', 'run --token [redacted] --page 2'],
  ['(token: ab12cd, page: 2)', '(token: [redacted], page: 2)'],
  ['Why does curl -u me:word a.test fail?', 'Why does curl -u me:[redacted] a.test fail?'],
  [`curl -sSu 'me:two words' a.test`, `curl -sSu 'me:[redacted]' a.test`],
  ['http -a me:word a.test', 'http -a me:[redacted] a.test'],
  ['Authorization: ApiKey h7Gf53kLmn0Q', 'Authorization: ApiKey [redacted]'],
  ['my API key is h7Gf53kLmn0Q', 'my API key is [redacted]'],
  ['<Login><Password>word</Password></Login>', '<Login><Password>[redacted]</Password></Login>'],
  ['<Password><![CDATA[word]]></Password>', '<Password><![CDATA[[redacted]]]></Password>'],
  ['<p:Password type="text">word</p:Password>', '<p:Password type="text">[redacted]</p:Password>'],
  [`headers.set('X-Api-Key', 'word')`, `headers.set('X-Api-Key', '[redacted]')`],
  ['get(url, auth=("me", "word"))', 'get(url, auth=("me", "[redacted]"))'],
  ['db.setPassword("word")', 'db.setPassword("[redacted]")'],
  ["SET PASSWORD = PASSWORD('word')", "SET PASSWORD = PASSWORD('[redacted]')"],
  [
    `env["API_KEY"] = "word"; ['api_key' => 'word']`,
    `env["API_KEY"] = "[redacted]"; ['api_key' => '[redacted]']`,
  ],
  ['{"passwort":"word","motDePasse":"word"}', '{"passwort":"[redacted]","motDePasse":"[redacted]"}'],
  ['{"contraseña":"word"}', '{"contraseña":"[redacted]"}'],
])('%s leaves without its secrets', (text, open) => {
  expect(withoutSecrets(text)).toBe(open)
  expect(withoutSecrets(open)).toBe(open)
})

test('a password is one in all languages of the application', () => {
  const said = [
    'My password is •.',
    ...['Mein Kennwort lautet •.', 'Passwort: •', 'La contraseña es •.', 'A senha é •.', 'Mot de passe : •'],
    ...[
      'La parola è •',
      'Şifre: •',
      'Kata sandi: •',
      'Mật khẩu là •',
      'Пароль: •',
      'पासवर्ड है •',
      'كلمة المرور: •',
    ],
    ...['密码：•', '我的密碼是•', 'パスワードは「•」', '비밀번호는 •'],
  ]
  const left = said.map((text) => withoutSecrets(text.replace('•', 'hunter2x')))
  expect(left).toEqual(said.map((text) => text.replace('•', '[redacted]')))
})

test.each([
  'Password: at least 8 letters. Use the token: it is needed.',
  'Authorization: Bearer tokens are needed, as in Authorization: Bearer <token>, or "token": "{{token}}"',
  'class Login { password: string; token: Token; constructor(apiKey: string = read()) {} }',
  'const password = request.body.password\nconst token=getToken(user)\nif (secret == other) return',
  'password:\n  type: string\n  minLength: 8\ntoken:\n  $ref: "#/components/schemas/Token"',
  '{"authorization_decision": "APPROVED", "max_tokens": 4096, "pageToken": "h7Gf53kLmn0Q", "pass": 12}',
  '{"required": ["password", "token"], "securitySchemes": {"key": {"type": "apiKey", "name": "X-Api-Key", "in": "header"}}}',
  'docker run -u 1000:1000 --user node:node a; curl -u user:password a.test',
  'omit(user, "password", "email"); const open = (token) => "a"; token => "Bearer"; getToken("scope")',
  '<Password>{{password}}</Password> or the API key OAuth2ClientCredentials',
  '{"lines": ["1: const secretFile =", "2:   /env$/"], "more": ["password =" ], "path": "a.ts"}',
])('%s has none', (text) => {
  expect(withoutSecrets(text)).toBe(text)
})

test.each([
  `define('DB_PASSWORD', '•'); $db = ['password' => env('DB_PASSWORD', '•')]`,
  `new PDO($dsn, 'ana', '•'); mysqli_connect('db', 'ana', '•', 'shop')`,
  '<add key="ApiKey" value="•"/><property name="password" value="•"/><entry key="db.password">•</entry>',
  '<string name="api_key">•</string><key>ApiKey</key><string>•</string>',
  `{ :password => '•', "password": "•" }`,
  `token = os.environ.get("TOKEN", "•") or os.getenv("TOKEN") or "•"`,
  `const apiKey: string = '•'; process.env.API_KEY ?? '•'`,
  `ENV['API_KEY'] || '•'; ENV.fetch('API_KEY', '•')`,
  `@Value("\${db.password:•}") String password = "•"; builder.setPassword("•").password("•")`,
  `password = """•"""; secret = b'•'; #define API_KEY "•"`,
  `CREATE USER 'app'@'%' IDENTIFIED BY '•'; ALTER USER ana WITH PASSWORD '•';`,
  `INSERT INTO users (id, name, password) VALUES (1, 'ana', '•'), (2, 'it''s', '•');`,
  `INSERT INTO doors (api_key, room) VALUES ('•', 'kitchen');`,
  'mysql -u root -p• shop; docker login -u ana -p • ghcr.io; redis-cli -a • ping; mongosh -u ana -p • shop; ngrok authtoken •',
  `password: >-\n  •\nclient-key-data: •\npassword: \${DB_PASSWORD:-•}`,
  'env:\n  - name: API_KEY\n    value: "•"\n  - name: LOG\n    value: all',
  'variable "db_password" {\n  default = "•"\n}',
  'FROM node\nENV API_TOKEN •\nENV LOG all',
  '"Server=db;Database=shop;User Id=sa;Password=•;"; //registry.example/:_authToken=•',
  `jwt.sign(payload, '•'); HTTPBasicAuth('ana', '•'); new NetworkCredential("ana", "•")`,
  '{"auths": {"ghcr.io": {"auth": "•"}}}',
  `jwt.encode(payload, "•", algorithm="HS256"); createHmac('sha256', '•'); hmac.new(b"•", msg, sha256)`,
  `hash_hmac('sha256', $data, '•'); new SymmetricSecurityKey(Encoding.UTF8.GetBytes("•"))`,
  `curl --user ana:• a.test; client.signIn("ana", "•"); Fernet("•"); ConvertTo-SecureString "•"`,
  `ansible_become_pass: •\nadmin_pw = "•"; static TOKEN: &'static str = "•"; sqlcmd -S db -U sa -P • -Q "select 1"`,
])('source code leaves as %s', (open) => {
  const mark = '[secret: 14 characters, given in the code]'
  const code = open.replaceAll('•', 'YW5hOnN3b3JkOg')
  const left = withoutSecrets(code, [], asGivenInCode)
  expect(left).toBe(open.replaceAll('•', mark))
  // What stands beside a secret makes no difference.
  for (const part of code.split(/; |\n/))
    expect(`${withoutSecrets(part)}\nkey`).toBe(withoutSecrets(`${part}\nkey`))
  expect(withoutSecrets(left)).toBe(left)
})

test('projects without secrets leave as they are', () => {
  const folder = new URL('../../source-code/scan/projects/', import.meta.url)
  const lines = readdirSync(folder).flatMap((name) => readFileSync(new URL(name, folder), 'utf8').split('\n'))
  expect(lines.length).toBeGreaterThan(3000)
  const open = withoutSecrets(lines.join('\n')).split('\n')
  const changed = lines.filter((line, index) => line !== open[index])
  expect(changed.filter((line) => !/secrets: 'seia'|SECRET_KEY='dev'/.test(line))).toEqual([])
})

test.each([
  '"cookie": "^0.7.2", "jsonwebtoken": "^9.0.3", "passport-token": "^2", "token": "workspace:*"',
  `const userToken = "user_token"; const sessionCookie = 'sessionId'; PASSWORD = 'PASSWORD'`,
  `throw new Error('No token: ', { cause }); type: isNew ? 'password' : 'text'`,
  `'password' => 'required|string|max:255', 'api_key' => 'encrypted'; t('login.password')`,
  '/// <param name="token">The token to use.</param>',
  `"secret": ["username", "home_folder"], 'token' => 'test', "name": "token", "value": "NOT_APPLICABLE"`,
  '// host=h,user=u,password=db,port=1',
  `'passwords' => 'users', 'WWW-Authenticate', 'Bearer error=invalid_token'`,
  `var passwordError = '{{ escape(trans('validation.min')) }}'`,
  `headers: { Authorization: \`Bearer \${token}\`, 'Authorization' => "Token {$this->token}" }`,
  `git+ssh://git@github.com/a/b.git postgres://\${USER}:\${PASSWORD}@db postgres://%s:%s@%s`,
  'token_url: https://a.test/oauth2/token\nsecret_file: /run/secrets/key\nuse --token to sign in',
  `string token = "", string password = ''; this.secret = oAuth2Client.secret;`,
  `password: 'Enter your password', token: "This token has expired."`,
])('%s has none, either', (text) => {
  expect(withoutSecrets(text)).toBe(text)
})

test('a text gives away what is to be found elsewhere, but no words', () => {
  const text =
    '{"token":"SEC14aaaa","password":"hunter","secret":"true"} db://me:q7Rt9vBx@db Bearer w8Yk3nPd5JsQ'
  expect(secretsIn(text)).toEqual(expect.arrayContaining(['SEC14aaaa', 'q7Rt9vBx', 'w8Yk3nPd5JsQ']))
  expect(secretsIn(text).filter((value) => !/\d/.test(value))).toEqual([])
})

test('a credential is known without the word before it, however that is written', () => {
  for (const scheme of ['Bearer', 'bearer', 'BEARER'])
    expect(withTheirParts(`${scheme} w8Yk3nPd5JsQ`), scheme).toContain('w8Yk3nPd5JsQ')
  expect(withTheirParts(`basic ${btoa('me:q7Rt9vBx')}`)).toContain('q7Rt9vBx')
})

test('known secrets go wherever they stand, but no words that mean something else', () => {
  const known = ['swordfish', 'a b"c&1', 'admin', 'x', 'sword', 'k-1']
  expect(withoutSecrets('swordfish, "a b\\"c&1" or ?q=a%20b%22c%261; swords for the admin', known)).toBe(
    '[redacted], "[redacted]" or ?q=[redacted]; swords for the admin',
  )
})

test('long and hostile texts take no time', () => {
  const begun = [
    `insert into a (password) values ('a', ${'\n'.repeat(100_000)}x`,
    `token: "${'\\'.repeat(100_000)}`,
    `https://${':'.repeat(100_000)}`,
  ]
  for (const text of begun)
    expect(
      processorTime(() => withoutSecrets(text)),
      text.slice(0, 20),
    ).toBeLessThan(1500)
  for (const piece of [
    'a.',
    'token ',
    'https://a',
    'token:"',
    'token:\\"',
    "token:'",
    'password=',
    '--token ',
    'cookie: ',
    '&a=',
    'a1-',
    '?a',
    'cookie:',
    'a1',
    '/hook/a1',
    '//hook/a1b2c3d4e5f6g7h8i9j0k1/',
    ' -u a:',
    'set("token", ',
    'token A1b',
    'password: {',
    '"password", ',
    'value="a" name="password" ',
    '| password ',
    'a||b;',
    'the password is a',
    'log in with admin / ',
    '-----BEGIN PRIVATE KEY-----',
  ]) {
    const text = piece.repeat(30_000)
    const clean = () => {
      withoutSecrets(text)
      publicMarkup(`<${text}`)
    }
    expect(processorTime(clean), piece).toBeLessThan(1500)
  }
})
