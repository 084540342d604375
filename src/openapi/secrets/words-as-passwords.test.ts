import { expect, test } from 'vitest'
import { publicSource } from './public-source'
import { asGivenInCode } from './stand-in'

/** One a line; "•" is the password, and "⏎" breaks a line. */
const linesOf = (text: string): string[] =>
  text
    .trim()
    .split('\n')
    .map((line) => line.replaceAll('⏎', '\n'))

const places: Record<string, string> = {
  'build.gradle': `
signing {⏎  storePassword '•'⏎  keyPassword "•"⏎}
credentials { username 'ana'; password '•' }
password.set("•")
systemProperty 'db.password', '•'
environment "DB_PASSWORD", "•"`,
  'deploy/shop.yml': `
command: ["--password", "•"]
command: [redis-server, --requirepass, •]
args:⏎  - --db-password⏎  - •⏎  - --verbose
test: ["CMD", "mysqladmin", "ping", "-uroot", "-p•"]
- name: DB_PASSWORD⏎  value: •
- value: "•"⏎  name: DB_PASSWORD
- name: DB_PASSWORD⏎  # of the shop⏎  value: •
- { name: DB_PASSWORD, value: • }
password:⏎  description: of the shop⏎  default: •
{ username: ana, password: • }
POSTGRES_PASSWORD: \${POSTGRES_PASSWORD:-•}`,
  Dockerfile: `
CMD ["serve", "--password", "•"]
RUN mysql -uroot -p• -e "create database shop"
RUN echo "root:•" | chpasswd
RUN keytool -genkey -storepass • -keypass •`,
  Makefile: `
DB_PASSWORD = •⏎run:⏎\t./run
DB_PASSWORD ?= •⏎
run:⏎\techo • | sudo -S ./run
run:⏎\thtpasswd -bc users ana • && rabbitmqctl add_user ana •`,
  'login_spec.rb': `fill_in 'Password', with: '•'`,
  'nginx.conf': `proxy_set_header X-Api-Key "•";`,
  'playbook.yml': `
password: "{{ '•' | password_hash('sha512') }}"
RABBITMQ_DEFAULT_PASS: •
WIKI_PSWD: •
NEO4J_AUTH: neo4j/•
- NEO4J_AUTH=neo4j/•
SMTP_AUTH: "ana:•"`,
  'shop.sql': `
INSERT INTO users (name, password) VALUES ('ana', crypt('•', gen_salt('bf')));
UPDATE users SET password = MD5('•') WHERE id = 1;
SET PASSWORD FOR 'ana'@'localhost' = '•';`,
  'login.feature': `
When I fill in "Password" with "•"
Given I log in as "ana" / "•"`,
  'shop.json': `
{"password": {"value": "•"}}
{"adminPassword": {⏎  "type": "securestring",⏎  "defaultValue": "•"⏎}}
{⏎  "name": "DB_PASSWORD",⏎  "value": "•"⏎}
{⏎  "value": "•",⏎  "name": "DB_PASSWORD"⏎}
{"key": "DB_PASSWORD", "enabled": true, "value": "•"}`,
  'main.tf': `
admin_password                  = "•"
variable "db_password" {⏎  type        = string⏎  description = "Of {the} shop"⏎  default     = "•"⏎}
set {⏎  name  = "auth.password"⏎  value = "•"⏎}`,
  'shop.xml': `
<property name="password" value="•"/>
<property value="•" name="password"/>
<property name="password">⏎  <value>•</value>⏎</property>
<entry key="password">•</entry>
<param-name>password</param-name>⏎<param-value>•</param-value>
<setting name="DbPassword" serializeAs="String"><value>•</value></setting>
<password>•</password>`,
  'README.md': `
| password | • |
| **Password** | \`•\` |
| Variable | Meaning | Default |⏎|---|:---:|---|⏎| \`DB_PASSWORD\` | of the shop | \`•\` |
| User | Password |⏎| --- | --- |⏎| ana | • |⏎| bob | \`•\` |
User | Password⏎--- | ---⏎ana | •
Password: •
- **Password:** \`•\`
Username: ana / Password: • (change it)
Passwort: •
Password for admin: •
The default password is •.
username \`ana\` and password \`•\`
Log in with admin / •
Log in as \`ana@a.test\` / \`•\`.
Sign in with \`ana@a.test\` and \`•\`.
- ana@a.test / •
The password for all users is \`•\`.
<td>Password</td><td>•</td>`,
  'shop.java': `
@Value("\${db.password:•}") String password;
user.setPassword(passwordEncoder.encode("•"));
Map.of("user", "ana", "password", "•")
@ConfigProperty(name = "db.password", defaultValue = "•") String password;
if ("•".equals(password)) {
// password: •`,
  'shop.cs': `
public string Password { get; set; } = "•";
public string Password => "•";
await userManager.CreateAsync(admin, "•");
await userManager.CreateAsync(new User { Name = "ana" }, "•");
await LoginAsync("ana", "•");
new Dictionary<string, string> { { "DbPassword", "•" }, { "Db", "shop" } }`,
  'shop.kt': 'mapOf("password" to "•")',
  'shop.go': `
var password string = "•"
cfg := &Config{⏎\tServiceAuthToken:           "•",⏎\tURL:                        "a.test",⏎}
const (⏎\tpassword             string = "•"⏎)
dsn := "ana:•@tcp(db:3306)/shop"
Password string \`env:"DB_PASSWORD" envDefault:"•"\`
bcrypt.GenerateFromPassword([]byte("•"), 10)
flag.StringVar(&password, "password", "•", "of the shop")`,
  'shop.rs': `
password: Some("•".to_string()),
client.get(url).basic_auth("ana", Some("•"))
env::var("DB_PASSWORD").unwrap_or("•".to_string())
#[arg(long, env = "DB_PASSWORD", default_value = "•")] password: String,`,
  'shop.php': `
'password' => Hash::make('•'),
'password'                 => '•',
$client->get($url, ['auth' => ['ana', '•']]);
password_hash('•', PASSWORD_DEFAULT)`,
  'shop.py': `
password = (⏎    "•"⏎)
password: str = Field(default="•", min_length=6)
parser.add_argument("--password", help="of the shop", default="•")
User.objects.create_user("ana", "ana@a.test", "•")`,
  'shop.ts': `
spawn('serve', ['--password', '•'])
password: { type: String, default: '•' }
password: z.string().default('•')
jwt.sign({ id: user.id, role: user.role }, '•')
if (password === '•') return
new User('ana', mail, '•')
new User('ana', 'ana@a.test', '•', 'admin')
app.use(basicAuth({ challenge: true, users: { ana: '•', 'bob': '•' } }))
cy.get('input[name=password]').type('•{enter}')
password: await bcrypt.hash('•', 10)
config.get<string>('DB_PASSWORD', '•')
await page.fill('input[name="password"]', '•')`,
}

test.each(Object.entries(places))('a word is a password in %s, and all around it stays', (path, lines) => {
  for (const word of ['sunshine', 'letmein', 'Winter2024'])
    for (const line of linesOf(lines))
      expect(publicSource(line.replaceAll('•', word), path)).toBe(line.replaceAll('•', asGivenInCode(word)))
})

test('what says that a password is not encrypted is no placeholder', () => {
  expect(publicSource('.password("{noop}sunshine")')).not.toContain('sunshine')
  expect(publicSource('.password("{name}")')).toContain('{name}')
})

const open: Record<string, string> = {
  'shop.java': `
@NotBlank(message = "Password is required") @Size(min = 8, message = "too short") String password;
user.setPassword(request.getPassword()); String password = json.textOf("password");
this.s2sToken = s2sToken; client.get(SecretManager::SIGNING_KEY);
mapOf("externalId", is("7d19aff33f8948deb97ed16b2912dcd3"));
errors.rejectValue("password", "invalid", "Wrong password");
@ApiModelProperty(name = "password", value = "of the user")
Set.of("username", "password", "email")`,
  'shop.ts': `
interface Login { name: string; password: string }
password: z.string().min(8, 'Password must be at least 8 characters')
password = request.password
{ name: 'password', type: 'varchar', length: 255 }
{ label: 'Password', value: 'password' }
type Kind =⏎  | 'password'⏎  | 'letter'
spawn('serve', ['--password', password])
const { resetPassword: 'login', passwordPage: 'Forgotten' }
ALTER TABLE "pets" ADD CONSTRAINT "PK_17e4e62ccd5749b289ae3fae6f3" PRIMARY KEY ("id")
import tools from 'log4j-to-slf4j'
new User('ana', mail, 'admin')
type Order = { M3NHQSORCode?: string }⏎const column = 'M3NHQSORCode'
\`{"password": "" + random(12) + ""}\`
stream.enqueue(encoder.encode('data: none'))
test('a password must be long', () => {})
import Login from "../Login"
const begin = '-----BEGIN PRIVATE KEY-----'⏎const end = '-----END PRIVATE KEY-----'`,
  'shop.py': `
SMTP_PASSWORD: str | None = None
password = data.get("password").encode("utf-8")
client.connect(token=session_token, secret=keys['app'], password=given)
revision = '05e82fada6fe'⏎down_revision = ('e62ba34dc486', 'c2a384ddfe6a')
re_path(r'^404.html$', missing)
parser.add_argument("--password", help="of the shop")`,
  'shop.go': `
Password string \`json:"password" validate:"required,min=8"\`
password := r.FormValue("password")`,
  'shop.cs': `
public string Password { get; set; } = string.Empty;
public class CreateTokenV2 : EditTokenV2
[JsonProperty("M3NHQSORCode", Required = Required.Always)]⏎public string M3NHQSORCode { get; set; }
new Order { M3NHQSORCode = row.M3NHQSORCode }
<UserSecretsId>a2109c1e-fb11-44d7-8127-346ef60cb9a5</UserSecretsId>
ModelState.AddModelError("Password", "Too short");
new SecretVersion { Number = 1, Value = "First" }`,
  'shop.php': `
'password' => ['letters' => 'At least one letter', 'numbers' => 'At least one number'],
'password' => ['required', 'string', 'min:8'],
#[Route('/reset/{token}', requirements: ['token' => '[a-z0-9]+'])]`,
  'build.gradle': `password project.findProperty('password')`,
  'go.sum': `a.test/pets v1.2.3 h1:JXGej4mPACbE7fP5kuunldJEyMk62sNjNe85DtAcMoU=`,
  'ci/shop.yml': `
permissions:⏎  id-token: write
K8S_TOKEN: \${{ secrets.K8S_TOKEN }}
secret: '%env(resolve:S3_SECRET)%'
DB: Host=\${ssm:/shop/\${self:stage}/host};Password=\${ssm:/shop-api/\${self:provider.stage}/postgres-password}
securityGroupIds:⏎  - sg-0d8739383f0960389⏎subnetIds:⏎  - subnet-0ed7d7713d1127656
AUTH: app/login⏎SHOP_AUTH: https://a.test/login
run: curl --header "Authorization: Bearer \${{ inputs.token }}" a.test
run: docker build --secret id=npm_token,src=token.txt .`,
  'rules.xml': `<property name="tokens" value="LITERAL_TRY, LITERAL_CATCH"/>`,
  'shop.yml': `
password:⏎  type: string⏎  minLength: 8
- name: DB_PASSWORD⏎  valueFrom: x⏎- name: LOG⏎  value: all
- value: all⏎  name: LOG⏎- name: DB_PASSWORD⏎  valueFrom: x
args: ["serve", "-p", "8080", "--password", "$(DB_PASSWORD)", "--verbose"]
command: ["--password", "--verbose"]
user: "redis:redis"
# in place of password= due to an old version`,
  'shop.json': `
{"password": {"type": "string", "description": "of the user"}, "role": {"default": "customer"}}
{"required": ["name", "password"], "default": "none"}`,
  'main.tf': `variable "db_password" {⏎  type = string⏎}⏎variable "name" {⏎  default = "shop"⏎}`,
  'shop.xml': `
<property name="password" type="string"/>⏎<property name="color" value="green"/>
<label for="password">Your word</label>`,
  'README.md': `
| password | string | yes | of the user |
| Field | Type |⏎| --- | --- |⏎| password | varchar(255) |⏎| token | header |
Password: at least 8 characters.
- **Password**: what the user types
The default password is hashed.
Log in with email / password, or with Google / GitHub.
export DB_PASSWORD=<your password>`,
}

test.each(Object.entries(open))('what %s says of passwords is read', (path, lines) => {
  for (const line of linesOf(lines)) expect(publicSource(line, path)).toBe(line)
})

const key = [
  '-----BEGIN RSA PRIVATE KEY-----',
  'ZdpfcCbSxzwjrfQbcTavvOFPLFNZPfaiLSezXatOIVIbOgRvdHYKabcdefghijkl',
  'dpfcCbSxzwjrfQbcTavvOFPLFNZPfaiLSezXatOIVIbOgRvdHYKabcdefghijklZ',
  'Qh7Gf53kLmn0==',
  '-----END RSA PRIVATE KEY-----',
]

test.each<[string, (line: string, at: number) => string]>([
  ['a comment', (line) => ` * ${line}`],
  ['a change', (line) => `-${line}`],
  ['texts that are joined', (line, at) => `  "${line}\\n" + // part ${at} (of five)`],
  ['calls', (line) => `lines.push('${line}')`],
  ['comments between its lines', (line) => `${line}\n# the next - and so on`],
])('a private key is hidden in %s, whole or cut off', (_, written) => {
  const text = key.map(written).join('\n')
  for (const source of [text, text.slice(0, text.indexOf('Qh7G'))]) {
    const shown = publicSource(`${source}\nconst after = 1`)
    expect(shown).not.toMatch(/Zdpf|dpfc|Qh7G/)
    expect(shown).toContain('const after = 1')
    expect(shown.split('\n')).toHaveLength(source.split('\n').length + 1)
  }
})
