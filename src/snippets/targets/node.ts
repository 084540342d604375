/*
 * Produces Node.js programs in two ways: forNode adapts a writer made for pages and changes just
 * the comments at its top, while undici prints a program of its own that reads local files by
 * path. undici borrows formText and printChunks, so its template has to keep the variable names
 * formData and response that those fragments use.
 */
import { code, spaced } from '../code'
import { quoteDouble as q, quoteJson } from '../literals'
import { pathNotes } from '../notes'
import { type Outgoing, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'
import { formText, type JavaScriptTarget, printChunks } from './javascript'

/** What the comments at the head of a program for a page say when it runs on a server. */
const wordingOnServer: [RegExp, string][] = [
  [
    /^\/\/ Requires a modern browser.*/,
    '// Requires Node.js 22+. Save as an .mjs module and import the exported function to send the request.',
  ],
  [/Axios\/browser header handling/, 'Axios header handling'],
  [/according to the browser header model/, 'according to the Fetch header model'],
  [
    /^\/\/ (Browser code cannot read local filesystem paths;|Multipart files must be supplied as).*/,
    '// Supply multipart File arguments with new File([await readFile(path)], name); import readFile from node:fs/promises.',
  ],
]

/** The same program as in a page, with a head of its own. */
export const forNode = (target: JavaScriptTarget) => (request: SnippetRequest) => {
  // Passing true asks the writer to keep headers that a browser would refuse.
  const lines = target(request, true)
  // The first blank line ends the head, so a writer has to print one right after its opening
  // comments. Code below it is copied unchanged, even where it holds the same words.
  const end = lines.indexOf('')
  // Each line runs through the rules in order, and a line that matches none stays as it is.
  // "Axios/browser header handling may combine" becomes "Axios header handling may combine".
  const head = lines
    .slice(0, end)
    .map((line) => wordingOnServer.reduce((text, [browser, server]) => text.replace(browser, server), line))
  return [...head, ...lines.slice(end)]
}

/**
 * The signal is left out at zero, since AbortSignal.timeout(0) would cancel almost at once.
 * Setting process.exitCode marks the failure but lets Node.js finish pending output, which
 * process.exit might cut short.
 */
export function undici(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request)
  const isMultipart = body.kind === 'multipart'
  return code`
    // Requires Node.js 20+ and undici 6.x.
    // Install: npm install undici@^6
    // Save as request.mjs and run: node request.mjs
    // Fetch Headers may combine duplicate header values according to Fetch semantics.
    ${pathNotes(body).map((note) => `// ${note}`)}

    ${isMultipart && ['import { Blob } from "node:buffer";']}
    import { fetch, ${isMultipart ? 'FormData, ' : ''}Headers } from "undici";
    ${(isMultipart || body.kind === 'file') && ['import { readFile } from "node:fs/promises";']}

    async function main() {
      ${isMultipart && spaced(formData(body.parts))}
      const headers = new Headers();
      ${headers.map(([name, value]) => `headers.append(${q(name)}, ${q(value)});`)}

      const response = await fetch(${q(url)}, {
        method: ${q(method)},
        headers,
        ${bodyOption(body)}
        ${timeoutMs > 0 && [`signal: AbortSignal.timeout(${timeoutMs}),`]}
      });

      ${printsAsItArrives(request) && printChunks}
      const responseText = await response.text();

      if (!response.ok) {
        throw new Error(
          \`HTTP \${response.status} \${response.statusText}: \${responseText}\`,
        );
      }

      console.log(responseText);
    }

    main().catch((error) => {
      const message = error instanceof Error ? error.message : String(error);
      console.error(\`Request failed: \${message}\`);
      process.exitCode = 1;
    });
  `
}

/**
 * Returns lines for the options of fetch, or an empty list when there is no body to send. A file
 * is read into memory in full first.
 */
const bodyOption = (body: Outgoing['body']): string[] => {
  if (body.kind === 'multipart') return ['body: formData,']
  if (body.kind === 'file') return [`body: await readFile(${q(body.file.path)}),`]
  if (body.kind !== 'text') return []
  return body.json ? `body: JSON.stringify(${quoteJson(body.json)}),`.split('\n') : [`body: ${q(body.text)},`]
}

/**
 * The counter gives fileData1, fileData2 and so on, because these constants share the scope of
 * main and a repeated name would be a syntax error. Text parts do not advance it. A Blob has no
 * name, so the file name goes in as the third argument of append.
 */
function formData(parts: Part[]): string[] {
  let files = 0
  return [
    'const formData = new FormData();',
    ...parts.flatMap((part) => {
      const { name, file } = part
      if (!file) return [formText(part)]
      const data = `fileData${++files}`
      return code`
        const ${data} = await readFile(${q(file.path)});
        formData.append(
          ${q(name)},
          new Blob([${data}], { type: ${q(file.type)} }),
          ${q(file.name)},
        );
      `
    }),
  ]
}
