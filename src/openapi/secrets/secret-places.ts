// Where no name tells of a secret, its place does. Each pattern holds what stands before it, and the secret.

/** Arguments before it, of which the last may end in a quote that opens the secret. */
const afterArguments = (functions: string, count: number): RegExp =>
  new RegExp(
    `(\\b(?:${functions})\\(\\s{0,9}(?:[^(),\\n]{1,200},\\s{0,9}){${count}}b?\\\\{0,3}["'])([^"'\\\\\\n]+)`,
    'gi',
  )

export const secretPlaces = [
  // scheme://user:password@host, scheme://token@host
  /\b([a-z][a-z\d+.-]{1,20}:\/\/)((?!git@)[^\s/?#"'`<>\\]+)(?=@)/gi,
  // curl -u name:password. Others take "-u 1000:1000" or "--user node:node" for users and groups.
  /((?<!\S)(?:(?<=\b(?:curl|https?) )-[au] ?|-[a-zA-Z]{0,5}u |--(?:auth|(?:proxy-)?user)[ =])\\?["']?(?<user>[^\s:"'`\\]{1,80}):(?!(?:\d+|\k<user>)(?![\w-])))((?<=["'][^\s:"'`]{1,80}:)[^"'`\\\n]+|[^\s"'`\\]+)/g,
  // mysql -ppassword, docker login -p password, redis-cli -a password, also as a list: ["mysql", "-ppassword"]
  /(\b(?:mysql|mysqldump|mysqladmin|mariadb)\b(?:[^\n|;&]|\n\s{0,40}- ){0,200}?[\s"']-p["']?)([^\s"',\]]+)/g,
  /(\b(?:(?:docker|podman|helm|az|oc) [^\n|;&]{0,200}?login\b|mongo(?:sh|dump|export|import|restore)|sshpass|redis-cli)\b[^\n|;&]{0,200}?[\s"']-[ap](?:["'],)? ?["']?)([^\s"',]+)/g,
  /(\b(?:masterauth|requirepass|ngrok [\w -]{0,20}authtoken) ["']?)([^\s"']+)/g,
  /(\bsqlcmd\b[^\n|;&]{0,200}?\s-P ?["']?)([^\s"']+)/g,
  // echo "root:password" | chpasswd, openssl … -passout pass:password
  /(\becho ["']?[\w-]{1,40}:(?=[^\n|]{1,80}\| ?(?:sudo )?chpasswd)|\s-pass(?:in|out)? pass:)([^\s"'|]+)/g,
  // auth=("name", "password"), HTTPBasicAuth("name", "password")
  afterArguments(
    'auth ?= ?|\\w{0,20}basic_?auth\\w{0,12}|\\w{0,20}(?:basic|aws|password|network)\\w{0,20}credentials?|AuthenticationHeaderValue|' +
      '\\w{0,20}manager\\.(?:addPassword|checkPassword|create)Async',
    1,
  ),
  // login("name", "password"), create_user("name", "address", "password")
  /(\b(?:authenticate|basic|create_?(?:super)?user|login|sign_?in|userPassword)\(\s{0,9}(?:["'][^"'\n]{1,80}["'],\s{0,9}){1,2}["'])([^"'\n]+)/gi,
  // bcrypt.hash("password"), hashPassword(user, "password"), GenerateFromPassword([]byte("password"))
  /(\b(?:bcrypt(?:js)?\.\w{1,20}|hash::make|\w{0,20}(?:(?:from|hash)_?password|password_?hash)|\w{0,20}password_?encoder(?:\(\))?\.encode)(?:a?sync)?\((?:[^()"'\n]{1,60},\s{0,9}|\[\]byte\()?["'])([^"'\n]+)/gi,
  // "password".equals(password)
  /(")([^"\n]{1,80})(?="\.equals(?:IgnoreCase)?\([\w.]{0,40}passw(?:or)?d)/gi,
  // new PDO(address, 'name', 'password')
  afterArguments(
    '(?:create|get)Connection|mysqli(?:_connect)?|PDO|Sequelize|(?:psycopg2?|pymysql|db)\\.connect',
    2,
  ),
  afterArguments('PlainAuth', 2),
  // btoa('name:password')
  /(\b(?:btoa|b64encode)\(b?["'`][^\s:"'`]{1,80}:)([^"'`\n]+)/g,
  // fill('#password', 'value'), getByLabel('Password').fill('value'), By.id("password")).sendKeys("value")
  /(\b(?:fill|type|setValue)\(\s{0,9}["'`][^"'`\n]{0,80}["']?passw(?:or)?d\W{0,9}["'`],\s{0,9}["'`])([^"'`\n]+)/gi,
  /(passw(?:or)?d["'`\]]{1,4}\){1,2}\.(?:fill|type|send_?keys|setValue)\(\s{0,9}["'`])([^"'`\n]+)/gi,
  // "Log in with admin / password", "Credentials: ana:password"
  /(\b(?:(?:log|sign)(?:ged)?[- ]?in|credentials)\b(?:(?: \w{1,12}){0,3} (?:as|are|is|using|with)\b)?:? ["'`(]{0,2}(?:(?:admin|demo|guest|root|test|user)[\w-]{0,12}|[\w.+-]{1,40}@[\w.-]{1,60}|(?<=`)[\w.-]{2,40}|(?<=: )[\w.-]{2,40}(?= ))["'`]?\s?[/:]\s?["'`]?)([\w!$%&*#@+-]{4,40})(?![\w/:(]|\.\w)/gi,
  // jwt.sign(payload, 'secret')
  afterArguments(
    '(?:jwt|jsonwebtoken)\\.(?:sign|verify|encode|decode)|createHmac|createCipheriv|signWith',
    1,
  ),
  afterArguments('hash_hmac', 2),
  afterArguments(
    'AES\\.new|cookieParser|Fernet|HMAC\\d{3}|redis\\.auth|SecretKeySpec|hmac\\.new|hmacShaKeyFor|SymmetricSecurityKey\\(Encoding\\.\\w{1,9}\\.GetBytes',
    0,
  ),
  // auth: ["name", "password"]
  /(\bauth["']?\s{0,9}[:=]\s{0,9}[[(]\s{0,9}["'][^"'\n]{1,80}["'],\s{0,9}["'])([^"'\n]+)/gi,
  // "name:password@tcp(host)", thin:name/password@host
  /(["'`][\w.-]{1,80}:)([^\s"'`@]{1,100})(?=@(?:tcp|unix)\()/g,
  /(\bthin:[\w.-]{1,80}\/)([^\s"'`@]{1,100})(?=@)/g,
  // CREATE USER … IDENTIFIED BY 'password'
  /(\bidentified\s{1,9}(?:with\s{1,9}\S{1,40}\s{1,9})?(?:by|as)\s{1,9}(?:password\s{1,9})?\\{0,3}["'])([^"'\\\n]+)/gi,
  // ConvertTo-SecureString "password"
  /(\bConvertTo-SecureString\s{1,9}(?:-String\s{1,9})?["'])([^"'\n]+)/gi,
  // "auth": "…" of a container registry is "name:password" in Base64
  /((?<![\w.-])_?auth\\{0,3}["']?\s{0,9}[:=]\s{0,9}\\{0,3}["']?)((?=[a-z+/]{0,300}[A-Z])(?=[a-zA-Z+/]{0,300}[\d=])[A-Za-z\d+/]{10,}={0,2})(?![\w.:([-])/g,
  // "X-Functions-Key: …", but a key against repetition lets nobody in.
  /((?<![\w-])X-(?!Idempotency)[\w-]{0,60}(?:auth|key)["']?\s{0,9}:\s{0,9}["']?)((?=[\w+/=-]{0,99}\d)(?=[\w+/=-]{0,99}[a-z])[\w+/=-]{12,})/gi,
  // A header up to the quote that ends it in a command or a program. "Authorization: Bearer tokens are needed" has no value.
  /(?<![\w-])((?:(?:proxy-)?authorization|(?:set-)?cookie)\s{0,9}:[ \t]*(?:(?:api-?key|basic|bearer|digest|key|oauth|ssws|token) +)?)((?=[^\s"'`\\]{0,300}[\d=])[^"'`\\\n]+)/gi,
]
