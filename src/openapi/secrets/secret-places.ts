import { isOpen } from './open-value'
import type { StandIn } from './stand-in'

// Where no name tells of a secret, its place does.

/** One stands only in texts that hold a word of it. Its pattern holds what stands before the secret, and the secret. */
type Place = [words: string, pattern: RegExp]

const argument = '(?:[^(){},\\n]|\\{[^{}]{0,200}\\}){1,200},\\s{0,9}'
const text = '["\'`][^"\'`\\n]{1,80}["\'`],\\s{0,9}'

/** @param before the arguments before the secret */
const call = (functions: string, before = ''): Place => [
  '\\w\\(',
  new RegExp(
    `((?:${functions})\\(\\s{0,9}${before}(?:Some\\(|\\[\\]byte\\(|b)?\\\\{0,3}["'\`])([^"'\`\\\\\\n]+)`,
    'gi',
  ),
]

/** @param option what stands before the secret, also in a list: ["mysql", "-ppassword"] */
const command = (programs: string, option: string): Place => [
  programs,
  new RegExp(
    `(\\b(?:${programs})\\b(?:[^\\n|;&]|\\n\\s{0,40}- ){0,200}?[\\s"']${option}["']?)([^\\s"',\\]]+)`,
    'g',
  ),
]

const places: Place[] = [
  // Fernet(b"…"), new SecretKeySpec("…".getBytes(), "AES")
  call(
    'AES\\.new|cookieParser|Fernet|hmac\\d{3}|hmac\\.new|hmacShaKeyFor|redis\\.auth|SecretKeySpec|SymmetricSecurityKey\\(Encoding\\.\\w{1,9}\\.GetBytes',
  ),
  // bcrypt.hash("…"), hashPassword(user, "…"), GenerateFromPassword([]byte("…"))
  call(
    'bcrypt(?:js)?(?:\\.\\w{1,20})?|hash::make|(?:from|hash)_?password(?:Async)?|password_?hash|password_?encoder(?:\\(\\))?\\.encode',
    `(?:${argument})?`,
  ),
  // jwt.sign(payload, "…"), HTTPBasicAuth("ana", "…"), userManager.CreateAsync(user, "…")
  call(
    '(?:jwt|jsonwebtoken)\\.(?:sign|verify|encode|decode)|createHmac|createCipheriv|signWith|basic_?auth\\w{0,12}|httpBasic|' +
      '(?:aws|basic|network|password)\\w{0,20}credentials?|AuthenticationHeaderValue|manager\\.(?:addPassword|checkPassword|create)Async',
    argument,
  ),
  // new PDO(address, "ana", "…"), hash_hmac("sha256", data, "…")
  call(
    '(?:create|get)Connection|mysqli(?:_connect)?|PDO|Sequelize|(?:psycopg2?|pymysql|db)\\.connect|PlainAuth|hash_hmac',
    argument.repeat(2),
  ),
  // login("ana", "…"), create_user("ana", "ana@a.test", "…")
  call(
    'authenticate|\\bbasic|create_?(?:super)?user|login(?:Async|Request)?|sign_?in|userPassword|UsernamePasswordAuthenticationToken',
    `(?:${text}){1,2}`,
  ),
  // new User("ana", mail, "…"), but its role may stand there, too
  call(
    '\\bnew \\w{0,20}User',
    `${text}[^(),\\n]{0,80}(?:mail|@)[^(),\\n]{0,80},\\s{0,9}(?!["'\`](?:admin|customer|editor|guest|member|user)\\b)`,
  ),
  // btoa("ana:…")
  ['btoa|b64encode', /(\b(?:btoa|b64encode)\(b?["'`][^\s:"'`]{1,80}:)([^"'`\n]+)/g],
  // fill("#password", "…"), getByLabel("Password").fill("…"), By.id("password")).sendKeys("…")
  [
    'passw',
    /((?:\b(?:fill|fill_in|type|setValue)[( ]\s{0,9}["'`][^"'`\n]{0,80}["']?passw(?:or)?d\W{0,9}["'`],(?: with:)?|passw(?:or)?d["'`\]]{1,4}\){1,2}\.(?:fill|type|send_?keys|setValue)\()\s{0,9}["'`])([^"'`\n{]+)/gi,
  ],
  // "…".equals(password), "…" | password_hash
  [
    'passw',
    /(["'])([^"'\n]{1,80})(?=["'](?:\.equals(?:IgnoreCase)?\([\w.]{0,40}passw| ?\| ?password_hash))/gi,
  ],
  // auth=("ana", "…"), 'auth' => ["ana", "…"]
  ['auth', new RegExp(`(\\bauth["']?\\s{0,9}(?:=>|[:=])\\s{0,9}[[(]\\s{0,9}${text}["'])([^"'\\n]+)`, 'gi')],

  // mysql -p…, docker login -p …, redis-cli -a …, sqlcmd -P …
  command('mysql|mysqldump|mysqladmin|mariadb', '-p'),
  command(
    '(?:docker|podman|helm|az|oc) (?:[^\\n|;&]{0,80} )?login|mongo(?:sh|dump|export|import|restore)?|sshpass|redis-cli|sqlcmd',
    '-[apP](?:["\'],)? ?',
  ),
  // curl -u ana:…, but others take "-u 1000:1000" or "--user node:node" for users and groups
  [
    '-\\w{0,5}[ua] |--(?:auth|(?:proxy-)?user)',
    /((?=-)(?<!\S)(?:(?<=\b(?:curl|https?) )-[au] ?|-[a-zA-Z]{0,5}u |--(?:auth|(?:proxy-)?user)[ =])\\?["']?(?<user>[^\s:"'`\\]{1,80}):(?!(?:\d+|\k<user>)(?![\w-])))((?<=["'][^\s:"'`]{1,80}:)[^"'`\\\n]+|[^\s"'`\\]+)/g,
  ],
  // requirepass …, htpasswd -b file ana …, rabbitmqctl add_user ana …, openssl passwd -1 …, -passout pass:…
  [
    'masterauth|requirepass|authtoken|htpasswd|rabbitmqctl|openssl',
    /(\b(?:(?:masterauth|requirepass|ngrok [\w -]{0,20}authtoken)|(?:htpasswd -\w{0,5}b\w{0,5} \S{1,80}|rabbitmqctl (?:add_user|change_password)|openssl passwd(?= -)) \S{1,80}) ["']?|\s-pass(?:in|out)? pass:)([^\s"')]+)/g,
  ],
  // echo "root:…" | chpasswd, echo … | docker login --password-stdin
  [
    '\\becho ',
    /(\becho ["']?(?:[\w-]{1,40}:(?=[^\n|]{1,80}\| ?(?:sudo )?chpasswd)|(?=[^\n|]{1,80}\| ?(?:sudo -S|[^\n|]{1,80}--password-stdin))))([^\s"'|]+)/g,
  ],
  // ConvertTo-SecureString "…"
  ['SecureString', /(\bConvertTo-SecureString\s{1,9}(?:-String\s{1,9})?["'])([^"'\n]+)/gi],

  // "Log in with admin / …", "Credentials: ana:…"
  [
    'log in|login|sign[ -]?in|credentials|admin user',
    /(\b(?:(?:log|sign)[- ]?in|credentials|admin user)\b(?:(?: \w{1,12}){0,3} (?:as|are|is|using|with)\b)?:? ["'`(]{0,2}(?:(?:admin|demo|guest|root|test|user)[\w-]{0,12}|[\w.+-]{1,40}@[\w.-]{1,60}|(?<=["`])[\w.-]{2,40}|(?<=: )[\w.-]{2,40}(?= ))(?:["'`]?\s?[/:]\s?["'`]?|["'`] and ["'`]))([\w!$%&*#@+-]{4,40})(?![\w/:(]|\.\w)/gi,
  ],

  // ana@a.test / …
  ['@', /( \/ ["'`]?)(?<=@[\w.-]{1,60}["'`]? \/ ["'`]?)([\w!$%&*#@+-]{4,40})(?=["'`]?[ \t\r]*(?:$|\n))/g],
  // scheme://ana:…@host, scheme://…@host
  ['@', /(:\/\/)(?<=\b[a-z][a-z\d+.-]{1,20}:\/\/)((?!git@)[^\s/?#"'`<>\\]+)(?=@)/gi],
  // "ana:…@tcp(host)", thin:ana/…@host
  ['@', /(["'`][\w.-]{1,80}:)([^\s"'`@]{1,100})(?=@(?:tcp|unix)\()/g],
  ['@', /(\bthin:[\w.-]{1,80}\/)([^\s"'`@]{1,100})(?=@)/g],
  // CREATE USER ana IDENTIFIED BY "…", SET PASSWORD FOR ana = "…"
  [
    'identified|set password',
    /(\b(?:identified\s{1,9}(?:with\s{1,9}\S{1,40}\s{1,9})?(?:by|as)\s{1,9}(?:password\s{1,9})?|set password for [^=\n]{1,100}=\s{0,9})\\{0,3}["'])([^"'\\\n]+)/gi,
  ],
  // "auth": "…" of a container registry is "name:password" in Base64
  [
    'auth',
    /((?<![\w.-])_?auth\\{0,3}["']?\s{0,9}[:=]\s{0,9}\\{0,3}["']?)((?=[a-z+/]{0,300}[A-Z])(?=[a-zA-Z+/]{0,300}[\d=])[A-Za-z\d+/]{10,}={0,2})(?![\w.:([-])/g,
  ],
  // NEO4J_AUTH: neo4j/…, SMTP_AUTH=ana:…
  [
    'auth',
    /(_AUTH["']?\s{0,9}[:=]\s{0,9}["']?(?:(?<=NEO4J_AUTH\W{1,22})\w{1,40}\/|[\w.@-]{1,40}:(?!\/\/)))([^\s"'`]+)/g,
  ],
  // "X-Functions-Key: …", but a key against repetition lets nobody in.
  [
    'X-',
    /((?<![\w-])X-(?!Idempotency)[\w-]{0,60}(?:auth|key)["']?\s{0,9}:\s{0,9}["']?)((?=[\w+/=-]{0,99}\d)(?=[\w+/=-]{0,99}[a-z])[\w+/=-]{12,})/gi,
  ],
  // A header up to the quote that ends it in a command or a program. "Authorization: Bearer tokens are needed" has no value.
  [
    'authorization|cookie',
    /(?<![\w-])((?:(?:proxy-)?authorization|(?:set-)?cookie)\s{0,9}:[ \t]*(?:(?:api-?key|basic|bearer|digest|key|oauth|ssws|token) +)?)((?=[^\s"'`\\]{0,300}[\d=])[^"'`\\\n]+)/gi,
  ],
]

export const wordsOfPlaces = [...new Set(places.map(([words]) => words))].join('|')

/** basicAuth({ users: { ana: "…", bob: "…" } }) */
const users = /\{(?<=\busers["']?:\s{0,9}\{)(?<=basic_?auth\(\s{0,9}\{[^{}]{0,300}\{)[^{}]+/gi
const passwordOfUser = /(:\s{0,9}["'`])([^"'`\n]+)/g

const withoutSecretAt = (pattern: RegExp, text: string, standIn: StandIn): string =>
  text.replace(pattern, (all, before: string) => {
    const secret = all.slice(before.length)
    return isOpen(secret.trim()) ? all : before + standIn(secret)
  })

export const withoutPlaced = (text: string, standIn: StandIn): string =>
  places.reduce(
    (left, [, pattern]) => withoutSecretAt(pattern, left, standIn),
    text.replace(users, (all) => withoutSecretAt(passwordOfUser, all, standIn)),
  )
