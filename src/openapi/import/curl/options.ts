/** Options that take a value, by what they mean to a request; the others only matter to the program. */
const meanings = {
  '-X': 'method',
  '--request': 'method',
  '--url': 'url',
  '--url-query': 'query',
  '-H': 'header',
  '--header': 'header',
  '-d': 'data',
  '--data': 'data',
  '--data-ascii': 'data',
  '--data-binary': 'binary',
  '--data-raw': 'raw',
  '--data-urlencode': 'encoded',
  '--json': 'json',
  '-F': 'form',
  '--form': 'form',
  '--form-string': 'formText',
  '-T': 'upload',
  '--upload-file': 'upload',
  '-b': 'cookie',
  '--cookie': 'cookie',
  '-u': 'user',
  '--user': 'user',
  '--oauth2-bearer': 'bearer',
  '--aws-sigv4': 'aws',
  '-A': 'agent',
  '--user-agent': 'agent',
  '-e': 'referer',
  '--referer': 'referer',
  '-r': 'range',
  '--range': 'range',
  '-z': 'since',
  '--time-cond': 'since',
  '-E': 'certificate',
  '--cert': 'certificate',
  '--key': 'certificate',
  '-x': 'route',
  '--proxy': 'route',
  '--preproxy': 'route',
  '--resolve': 'route',
  '--connect-to': 'route',
  '--unix-socket': 'socket',
  '--abstract-unix-socket': 'socket',
  '-K': 'config',
  '--config': 'config',
} as const

/**
 * Options that stand alone. They consume nothing, so the word behind "-G" is still read for
 * itself.
 */
const flags = {
  '-G': 'get',
  '--get': 'get',
  '-I': 'head',
  '--head': 'head',
  '--digest': 'digest',
  '--ntlm': 'ntlm',
  '--negotiate': 'negotiate',
  '-g': 'literal',
  '--globoff': 'literal',
  '-:': 'next',
  '--next': 'next',
} as const

export type Meaning = (typeof meanings)[keyof typeof meanings]
export type Flag = (typeof flags)[keyof typeof flags]

/**
 * One shape for both kinds, so callers can destructure option and value together. Comparing option
 * with the name of a flag tells that value is undefined.
 */
export type Argument = { option: Meaning; value: string } | { option: Flag; value?: undefined }

/** Short options that take a value which says nothing about the request. */
const shortWithValue = 'cCDmoPQtUwyY'

/** Long options that take a value which says nothing about the request. */
const longWithValue = new Set(
  `alt-svc cacert capath cert-type ciphers connect-timeout continue-at cookie-jar
  create-file-mode crlfile curves delegation dns-interface dns-ipv4-addr dns-ipv6-addr dns-servers doh-url dump-header
  ech egd-file engine etag-compare etag-save expect100-timeout ftp-account ftp-alternative-to-user ftp-method ftp-port
  ftp-ssl-ccc-mode happy-eyeballs-timeout-ms haproxy-clientip hostpubmd5 hostpubsha256 hsts interface ip-tos
  ipfs-gateway keepalive-cnt keepalive-time key-type krb libcurl limit-rate local-port login-options mail-auth
  mail-from mail-rcpt max-filesize max-redirs max-time netrc-file noproxy output output-dir parallel-max pass
  pinnedpubkey proto proto-default proto-redir proxy-cacert proxy-capath proxy-cert proxy-cert-type
  proxy-ciphers proxy-crlfile proxy-header proxy-key proxy-key-type proxy-pass proxy-pinnedpubkey proxy-service-name
  proxy-tls13-ciphers proxy-tlsauthtype proxy-tlspassword proxy-tlsuser proxy-user proxy1.0 pubkey quote random-file
  rate request-target retry retry-delay retry-max-time sasl-authzid service-name socks4 socks4a socks5
  socks5-gssapi-service socks5-hostname speed-limit speed-time stderr telnet-option tftp-blksize tls-max
  tls13-ciphers tlsauthtype tlspassword tlsuser trace trace-ascii trace-config variable vlan-priority
  write-out`.split(/\s+/),
)

/** The arguments of a command that say something about its requests, in their order. */
export function readArguments(words: readonly string[]): Argument[] {
  const found: Argument[] = []
  // A copy, because words are shifted off as they are read and the caller's list is readonly.
  const left = [...words]
  // The value comes as a function since fetching it consumes a word: it is called only for an
  // option known to take one. An option in none of the tables consumes nothing, so a value behind
  // it would be read as a URL. That is why even options that say nothing about the request are
  // listed.
  const say = (option: string, value: () => string | undefined) => {
    if (Object.hasOwn(flags, option)) found.push({ option: flags[option as keyof typeof flags] })
    else if (Object.hasOwn(meanings, option)) {
      // An option at the very end of the command finds no word left and gets an empty value.
      found.push({ option: meanings[option as keyof typeof meanings], value: value() ?? '' })
    } else if (
      option.startsWith('--') ? longWithValue.has(option.slice(2)) : shortWithValue.includes(option[1]!)
    ) {
      // The result is dropped, but the call has to happen: in "-o pets.json" it removes the file
      // name, which would otherwise count as a URL.
      value()
    }
  }
  while (left.length > 0) {
    // Word processors make dashes of hyphens: one for two, or one for one.
    const word = left.shift()!.replace(/^[–—](?=\w(\w?))/, (_, second) => (second ? '--' : '-'))
    if (!word.startsWith('-') || word === '-') found.push({ option: 'url', value: word })
    else if (word.startsWith('--')) say(word, () => left.shift())
    else {
      // "-sXPOST" is "-s -X POST".
      for (let at = 1; at < word.length; at++) {
        say(`-${word[at]}`, () => {
          const rest = word.slice(at + 1)
          // Ends the loop over the letters, since the rest of the word is now spent as a value.
          // The slice has to come first, as it needs the old position.
          at = word.length
          // Nothing glued on, as in "-X POST", means that the next word is the value.
          return rest || left.shift()
        })
      }
    }
  }
  // The order matters to the caller: requests are parted at "next", and the last method wins.
  return found
}
