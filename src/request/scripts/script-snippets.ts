/**
 * Builds two lists of ready-made script source, one offered for scripts before the request and one
 * for scripts after the response. Nothing here runs the snippets; they are plain strings, put
 * together once when the module loads. The console and request snippets go into both lists, while
 * those that read `pm.response` go only into the later one.
 */
const consoleSnippets = ['log', 'warn', 'error', 'info', 'debug'].map(
  (level) => `console.${level}("message");`,
)

/**
 * Single quotes and backticks outside keep the double quotes inside as written, and `{{$guid}}`
 * stays literal text for the script. In the entries that span lines, the indentation becomes part
 * of the snippet, so it must not follow this file's own.
 */
const requestSnippets = [
  'pm.environment.set("variable", "value");',
  'const value = pm.environment.get("variable");',
  'pm.collectionVariables.set("variable", "value");',
  'const value = pm.variables.get("variable");',
  'pm.variables.set("temporary", "value");',
  'const traceId = pm.variables.replaceIn("{{$guid}}");\npm.environment.set("traceId", traceId);',
  'pm.environment.set("now", new Date().toISOString());',
  `const signature = CryptoJS.HmacSHA256("string", "key").toString();
pm.environment.set("signature", signature);`,
  'const encoded = CryptoJS.enc.Base64.stringify(CryptoJS.enc.Utf8.parse("hello"));',
  'pm.request.headers.upsert({ key: "X-Trace-Id", value: pm.variables.replaceIn("{{$guid}}") });',
  `pm.sendRequest("https://api.example.com/token", function (error, response) {
  if (error) throw error;
  pm.environment.set("token", response.json().token);
});`,
  `(async function () {
  const response = await pm.sendRequest("https://api.example.com/health");
  pm.environment.set("healthStatus", String(response.code));
})();`,
]

/**
 * Wraps the lines in a `pm.test` call, each indented by two spaces. The name goes between double
 * quotes unescaped, so it must hold neither a double quote nor a backslash.
 */
const test = (name: string, ...lines: string[]) =>
  [`pm.test("${name}", function () {`, ...lines.map((line) => `  ${line}`), '});'].join('\n')

/**
 * Leading spaces inside a line add to those of the wrapper: `  type: "object",` ends up four deep.
 */
const responseSnippets = [
  test('Status code is 200', 'pm.response.to.have.status(200);'),
  test('Request succeeded', 'pm.expect(pm.response.code).to.be.within(200, 299);'),
  test('Response time is below 500 ms', 'pm.expect(pm.response.responseTime).to.be.below(500);'),
  test('Content-Type is JSON', 'pm.response.to.have.header("Content-Type", "application/json");'),
  'const data = pm.response.json();',
  'pm.response.json()',
  test('Response has id', 'pm.expect(pm.response.json().id).to.exist;'),
  test('User matches', 'pm.expect(pm.response.json()).to.deep.equal({ id: 1, firstName: "Ada" });'),
  test(
    'Response matches schema',
    'const schema = {',
    '  type: "object",',
    '  required: ["id"],',
    '  properties: { id: { type: "number" } },',
    '};',
    'pm.response.to.have.jsonSchema(schema);',
  ),
  test(
    'Returns at least one item',
    'const items = pm.response.json().items;',
    'pm.expect(items).to.have.lengthOf.at.least(1);',
  ),
  test('Body contains keyword', 'pm.expect(pm.response.text()).to.include("keyword");'),
  test('Authorization header present', 'pm.response.to.have.header("Authorization");'),
  'pm.environment.set("token", pm.response.json().token);',
  test('Session cookie set', 'pm.expect(pm.cookies.has("session")).to.be.true;'),
  test('Not a client error', 'pm.expect(pm.response.code).to.be.below(400);'),
]

/** What the script editors offer while one types. */
export const beforeRequestSnippets = [...consoleSnippets, ...requestSnippets]
/**
 * Response snippets stand ahead of the request ones.
 */
export const afterResponseSnippets = [...consoleSnippets, ...responseSnippets, ...requestSnippets]
