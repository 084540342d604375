/*
 * Holds, for each target, the shell commands and files that turn a generated program into a
 * running one. The table is keyed by "language/client", and small builders supply what entries of
 * one language have in common. None of the commands run here: the caller tries the probe, applies
 * the adaptations to the program, writes it with the files beside it, and then runs the command in
 * that folder. A target without an entry is left to the caller to run in another way.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * How a machine builds and runs a program. Debian's packages for most of them: httpie, python3-requests, python3-httpx,
 * python3-aiohttp, php-cli, php-curl, php-guzzlehttp-guzzle, php-illuminate-http, ruby, golang-go, libcurl4-openssl-dev,
 * libokhttp-java, libasync-http-client-java, kotlin, clojure, libclj-http-clojure, libcohttp-lwt-unix-ocaml-dev,
 * librust-reqwest-dev, clang, libgnustep-base-dev, libblocksruntime-dev, r-cran-httr2, mono-mcs.
 */
interface Toolchain {
  /**
   * The name that the program is written under. The command or a file beside the program refers to
   * it, so a change has to be made in both places. Kotlin also derives a class from it: Main.kt
   * becomes MainKt, which the command starts.
   */
  file: string
  /** Succeeds where the tools are. */
  probe: string
  /**
   * Runs through sh in the program's own folder, one for each target and case. A relative path
   * such as Rust's ../target therefore lies one level up, where the cases of a target share what
   * is built. Steps joined with && stop at the first failure, so a failed build shows in the exit
   * code.
   */
  command: string
  /** Files that stand beside the program. */
  beside?: Record<string, string>
  /** What the libraries of Debian, often older than those a program is written for, want said differently. */
  adapt?: [RegExp, string][]
  /** The cases that the target says it cannot write. */
  refuses?: RegExp
  /** It sends a file under the name of its path. */
  ignoresFileName?: boolean
  /** It prints an answer only when that ends. */
  waits?: boolean
}

/**
 * The import fails with a code other than 0 where the module is absent. Both lines name the
 * interpreter by its full path, so another python3 on the PATH cannot answer the probe for the one
 * that runs the program.
 */
const python = (module: string): Toolchain => ({
  file: 'main.py',
  probe: `/usr/bin/python3 -c 'import ${module}'`,
  command: '/usr/bin/python3 main.py',
})

/**
 * The probe looks only for the client, as sh is needed to run the probe itself.
 */
const shell = (command: string): Toolchain => ({
  file: 'main.sh',
  probe: `command -v ${command}`,
  command: 'sh main.sh',
})

/**
 * Joins with the colon that separates entries of a class path: jar('okhttp', 'okio') gives
 * "/usr/share/java/okhttp.jar:/usr/share/java/okio.jar".
 */
const jar = (...names: string[]): string => names.map((name) => `/usr/share/java/${name}.jar`).join(':')
/**
 * Passes the names to jar one at a time, because "test -e" takes a single path: hasJars('javac',
 * 'okhttp') gives "command -v javac && test -e /usr/share/java/okhttp.jar".
 */
const hasJars = (command: string, ...names: string[]): string =>
  [`command -v ${command}`, ...names.map((name) => `test -e ${jar(name)}`)].join(' && ')
/**
 * Given a source file, java compiles it in memory and runs it, so the command has no step for
 * javac. The probe still asks for javac, since a runtime without the compiler cannot do this.
 */
const java = (...jars: string[]): Toolchain => ({
  file: 'Example.java',
  probe: hasJars('javac', ...jars),
  command: `java -cp '${jar(...jars)}' Example.java`,
})

/** The exported function is the reader's to call, except where the program does. */
const callExported = `
  import { readFile } from 'node:fs/promises'
  const text = await readFile('request.mjs', 'utf8')
  const [send] = Object.values(await import('./request.mjs'))
  const files = Array.from({ length: send.length }, async () =>
    new File([await readFile(process.env.UPLOAD)], 'up load.txt', { type: 'text/x-sample' }))
  if (!/^\\w+\\(\\)\\.catch/m.test(text)) console.log((await send(...(await Promise.all(files)))) ?? '')
`
/**
 * The command starts call.mjs, which imports the program and calls its first export with one file
 * for each declared parameter, unless the program calls itself. The probe's path is relative to
 * the folder it runs in, so the packages have to be installed there beforehand.
 */
const node = (library?: string): Toolchain => ({
  file: 'request.mjs',
  // The trial installs them beside the programs.
  probe: library ? `test -d node_modules/${library}` : 'command -v node',
  command: 'node call.mjs',
  beside: { 'call.mjs': callExported },
})

/**
 * Shared by the Java and Kotlin entries, so that their probes and class paths name the same jars.
 */
const okHttp = ['okhttp', 'okio']

/**
 * The shell fills in each $(...) when the command runs. "-include" puts nsurlsession.m before the
 * text of main.m, so that file has to stand beside the program. "-idirafter" has the headers of
 * gcc searched last, so they do not hide others of the same name.
 */
const objcFlags =
  '-fblocks $(gnustep-config --objc-flags) -idirafter $(gcc -print-file-name=include) -include nsurlsession.m'
/**
 * Asks gcc where its libgcc lies and adds that folder to those searched for libraries. In the
 * command these flags follow main.m, since a linker may pass over a library that nothing before it
 * needs.
 */
const objcLibraries =
  '$(gnustep-config --base-libs) -L$(dirname $(gcc -print-libgcc-file-name)) -lBlocksRuntime'

/**
 * In an entry that starts from a builder, members after the spread replace the builder's, so a
 * command of its own has to follow it. Adaptations run in the order listed, each on the result of
 * the one before. The C# entry depends on this: "using var" has to go first, or the second pattern
 * would take a leading "using var x = y;" for an import and leave it outside the class. For Java's
 * asynchttp, ".setReadTimeout(Duration.ofSeconds(5))" at the end of a line becomes
 * ".setReadTimeout((int) Duration.ofSeconds(5).toMillis())".
 */
export const toolchains: Record<string, Toolchain> = {
  'c/libcurl': {
    file: 'example.c',
    probe: 'pkg-config --exists libcurl',
    command: 'cc -Wall -Werror example.c -o example $(pkg-config --cflags --libs libcurl) && ./example',
  },
  'clojure/clj-http': {
    // Of methods it knows only its own.
    refuses: /^own-method$/,
    file: 'main.clj',
    probe: hasJars('java', 'clojure', 'clj-http'),
    command: `java -cp '/usr/share/java/*' clojure.main main.clj`,
  },
  'csharp/httpclient': {
    file: 'Program.cs',
    probe: 'command -v mcs',
    command: 'mcs -langversion:latest -r:System.Net.Http.dll Program.cs && mono Program.exe',
    // Programs of .NET 8 need no class around them, and name no namespaces that all use.
    adapt: [
      [/using var /g, 'var '],
      [
        /^((?:\/\/.*\n|\n|using .*;\n)*)([\s\S]*)$/,
        `using System; using System.IO; using System.Net.Http; using System.Threading; using System.Threading.Tasks;
        $1 class Program {
          static int Main() { Run().GetAwaiter().GetResult(); return 0; }
          static async Task Run() { $2 }
        }`,
      ],
    ],
  },
  'go/new-request': { file: 'main.go', probe: 'command -v go', command: 'go run main.go' },
  'java/asynchttp': {
    waits: true,
    ...java('async-http-client'),
    command: `java -cp '/usr/share/java/*' Example.java`,
    adapt: [[/(\.set\w+Timeout)\((.*)\)$/gm, '$1((int) $2.toMillis())']],
  },
  'java/java-net-http': java(),
  'java/okhttp': {
    ...java(...okHttp),
    adapt: [
      [/RequestBody\.create\(\s*(.*),\s*(MediaType\.get\(.*?"\)|null)\)/g, 'RequestBody.create($2, $1)'],
    ],
  },
  'kotlin/okhttp': {
    file: 'Main.kt',
    probe: hasJars('kotlinc', ...okHttp),
    command: `kotlinc Main.kt -cp ${jar(...okHttp)} -include-runtime -d main.jar && java -cp main.jar:${jar(...okHttp)} MainKt`,
    adapt: [
      [/^import .*\.Companion\..*\n/gm, ''],
      [/response\.(body|code|message)\b/g, 'response.$1()'],
      [
        /$/,
        `
fun String.toMediaType() = okhttp3.MediaType.get(this)
fun String.toRequestBody(type: okhttp3.MediaType?) = okhttp3.RequestBody.create(type, this)
fun java.io.File.asRequestBody(type: okhttp3.MediaType?) = okhttp3.RequestBody.create(type, this)
`,
      ],
    ],
  },
  'node/axios': node('axios'),
  'node/fetch': node(),
  'node/ofetch': node('ofetch'),
  'node/undici': { ...node('undici'), command: 'node request.mjs', beside: {} },
  // Debian's Foundation has no sessions: one stands in for them.
  'objc/nsurlsession': {
    waits: true,
    file: 'main.m',
    probe: 'command -v clang && command -v gnustep-config && test -e /usr/include/Block.h',
    command: `clang ${objcFlags} main.m -o request ${objcLibraries} 2>&1 | grep error; ./request`,
    beside: {
      'nsurlsession.m': readFileSync(join(import.meta.dirname, 'nsurlsession.m'), 'utf8'),
      'objc/blocks_runtime.h': '#include <Block.h>\n',
    },
  },
  'ocaml/cohttp': {
    adapt: [
      [
        /^open /m,
        `module In_channel = struct
          let with_open_bin path read = read (open_in_bin path)
          let input_all channel = really_input_string channel (in_channel_length channel)
        end
        open `,
      ],
    ],
    file: 'main.ml',
    probe: 'ocamlfind query cohttp-lwt-unix',
    command: 'ocamlfind ocamlopt -thread -linkpkg -package cohttp-lwt-unix main.ml -o request && ./request',
  },
  'php/curl': { file: 'main.php', probe: 'php -r "curl_init();"', command: 'php main.php' },
  'php/guzzle': {
    file: 'main.php',
    probe: 'command -v php && test -e /usr/share/php/GuzzleHttp/autoload.php',
    command:
      'mkdir -p vendor && ln -sf /usr/share/php/GuzzleHttp/autoload.php vendor/autoload.php && php main.php',
  },
  'php/laravel-http': {
    file: 'main.php',
    probe: `command -v php && cd /usr/share/php && test -e GuzzleHttp/autoload.php &&
      test -e Illuminate/Http/Client/Factory.php && test -e Illuminate/Container/autoload.php`,
    command: 'php -d auto_prepend_file=application.php main.php',
    beside: {
      'application.php': `<?php
        require '/usr/share/php/GuzzleHttp/autoload.php';
        require '/usr/share/php/Illuminate/Http/autoload.php';
        require '/usr/share/php/Illuminate/Container/autoload.php';
        Illuminate\\Support\\Facades\\Facade::setFacadeApplication(new Illuminate\\Container\\Container());
      `,
    },
    adapt: [[/->connectTimeout\((.*)\)/, "->withOptions(['connect_timeout' => $1])"]],
  },
  'python/aiohttp': python('aiohttp'),
  'python/http-client': python('http.client'),
  'python/httpx-async': python('httpx'),
  'python/httpx-sync': python('httpx'),
  'python/requests': python('requests'),
  'r/httr2': {
    waits: true,
    ignoresFileName: true,
    file: 'main.R',
    probe: `Rscript -e 'library(httr2)'`,
    command: 'Rscript main.R',
  },
  'ruby/net-http': { file: 'main.rb', probe: 'command -v ruby', command: 'ruby main.rb' },
  'rust/reqwest': {
    file: 'main.rs',
    probe: 'command -v cargo && ls -d /usr/share/cargo/registry/reqwest-*',
    command: 'CARGO_TARGET_DIR=../target cargo run --quiet --offline',
    beside: {
      'Cargo.toml': `
        [package]
        name = "request"
        version = "0.1.0"
        edition = "2021"
        [[bin]]
        name = "request"
        path = "main.rs"
        [dependencies]
        reqwest = { version = "0.11", default-features = false, features = ["blocking", "multipart"] }
        [workspace]
      `,
      '.cargo/config.toml': `
        [source.crates-io]
        replace-with = "debian"
        [source.debian]
        directory = "/usr/share/cargo/registry"
      `,
    },
  },
  'shell/curl': shell('curl'),
  // It takes anything but a terminal for a body.
  'shell/httpie': {
    ...shell('http'),
    probe: 'command -v http && command -v script',
    ignoresFileName: true,
    // It has no types for texts.
    refuses: /^multipart-typed$/,
    command: 'script --quiet --return --command "sh main.sh" /dev/null',
  },
  'shell/wget': { ...shell('wget'), refuses: /^multipart/ },
}
