/*
 * Writes C# console programs that send the request, one through `HttpClient` and one through
 * RestSharp. Both take their pieces from `outgoing`, turn the body into statements by its `kind`,
 * and share `timeSpan` for the time limit and `printsAsItArrives` for the choice to stream. The
 * RestSharp variant throws for a method or a typed form field it can't express, so its caller has
 * to expect an error where the other variant yields a program.
 */
import { code } from '../code'
import { quoteVerbatimCSharp as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { singleLineText } from '../text'
import { printsAsItArrives, resolveTimeoutWithin32Bits } from '../timeout'

/**
 * 0 stands for no limit and needs its own case, because `HttpClient` refuses a timeout of zero.
 * 1500 gives `TimeSpan.FromMilliseconds(1500)`.
 */
function timeSpan(request: SnippetRequest): string {
  const timeoutMs = resolveTimeoutWithin32Bits(request, 'C# timeoutMs must not exceed 2147483647')
  return timeoutMs === 0 ? 'Timeout.InfiniteTimeSpan' : `TimeSpan.FromMilliseconds(${timeoutMs})`
}

export function httpClient(request: SnippetRequest): string[] {
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const isStream = printsAsItArrives(request)
  // The content is set before the headers, since a header line may write to
  // `request.Content.Headers`. `ResponseHeadersRead` makes `SendAsync` return before the body is
  // complete; without it an endless answer would never be printed. The status is checked last, so
  // the body of an error answer is still shown.
  return code`
    // Requires .NET 8 or later. Create and run with: dotnet new console && dotnet run
    ${pathNotes(body).map((note) => `// ${note}`)}

    using System.Net.Http.Headers;
    using System.Text;

    using var client = new HttpClient { Timeout = ${timeSpan(request)} };
    using var request = new HttpRequestMessage(${methodOf(method)}, ${q(url)});
    ${setContent(body)}
    ${headersBesideType.map(addHeader(body.kind !== 'none'))}

    using var response = await client.SendAsync(request${isStream ? ', HttpCompletionOption.ResponseHeadersRead' : ''});
    await response.Content.CopyToAsync(Console.OpenStandardOutput());
    response.EnsureSuccessStatusCode();
  `
}

/**
 * `PATCH` becomes `HttpMethod.Patch`, a ready-made property. The pattern is case-sensitive and
 * covers the whole word, so `PURGE` goes through the constructor with its spelling kept.
 */
const methodOf = (method: string): string =>
  /^(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|TRACE)$/.test(method)
    ? `HttpMethod.${method[0]}${method.slice(1).toLowerCase()}`
    : `new HttpMethod(${q(method)})`

function setContent(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['request.Content = new ByteArrayContent(Array.Empty<byte>());']
    // For `text/plain; charset=utf-8` the constructor gets only text and encoding, and a second
    // statement replaces the default type it sets. For plain `application/json` the type is the
    // third argument and no second statement follows.
    case 'text':
      return [
        `request.Content = new StringContent(${q(body.text)}, Encoding.UTF8${hasParameters(body.mediaType) ? '' : `, ${q(body.mediaType)}`});`,
        ...(hasParameters(body.mediaType) ? [contentType('request.Content', body.mediaType)] : []),
      ]
    case 'file':
      return [
        `request.Content = new StreamContent(File.OpenRead(${q(body.file.path)}));`,
        contentType('request.Content', body.mediaType),
      ]
    case 'multipart':
      return [
        'var form = new MultipartFormDataContent();',
        ...body.parts.flatMap(addPart),
        'request.Content = form;',
      ]
  }
}

const contentType = (content: string, mediaType: string): string =>
  `${content}.Headers.ContentType = MediaTypeHeaderValue.Parse(${q(mediaType)});`

/** The constructor of `StringContent` refuses a media type with parameters. */
export const hasParameters = (mediaType: string): boolean => mediaType.includes(';')

/**
 * The index keeps the C# variables apart: a file in second place becomes `file1`. Text parts need
 * no variable, so numbers may be skipped.
 */
function addPart({ name, text, type, file }: Part, index: number): string[] {
  if (!file) {
    return [
      `form.Add(new StringContent(${q(text)}${type ? `, Encoding.UTF8, ${q(type)}` : ''}), ${q(name)});`,
    ]
  }
  return code`
    var file${index} = new StreamContent(File.OpenRead(${q(file.path)}));
    ${[contentType(`file${index}`, file.type)]}
    form.Add(file${index}, ${q(name)}, ${q(file.name)});
  `
}

/** These describe a body, and .NET takes them only there. */
const ofContent = /^(?:allow|content-.*|expires|last-modified)$/i

const addHeader =
  (hasContent: boolean) =>
  ([name, value]: Pair): string => {
    const isOfContent = ofContent.test(name.trim())
    // Without a body `request.Content` is null and a call on it would fail, so a comment takes the
    // header's place. The name goes through `singleLineText` because a line break would end that
    // comment early.
    if (isOfContent && !hasContent)
      return `// Without a body, HttpClient can't send the header ${singleLineText(name)}.`
    // `TryAddWithoutValidation` takes the value as written, where `Add` would parse it and could
    // throw.
    return `request${isOfContent ? '.Content' : ''}.Headers.TryAddWithoutValidation(${q(name)}, ${q(value)});`
  }

/**
 * These are spelled as members of RestSharp's `Method`, because the entry that is found is pasted
 * into the program: `POST` matches `Post` and gives `Method.Post`. `TRACE` matches none and leads
 * to the error.
 */
const restSharpMethods = [
  'Get',
  'Post',
  'Put',
  'Delete',
  'Head',
  'Options',
  'Patch',
  'Merge',
  'Copy',
  'Search',
]

export function restSharp(request: SnippetRequest): string[] {
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const member = restSharpMethods.find((name) => name.toUpperCase() === method)
  if (!member) throw new Error('RestSharp 112 does not support this HTTP method; use HttpClient instead')
  return code`
    // Requires .NET 8 or later and RestSharp 112. Create and run with:
    // dotnet new console && dotnet add package RestSharp --version 112.1.0 && dotnet run
    ${pathNotes(body).map((note) => `// ${note}`)}

    using RestSharp;

    var client = new RestClient(new RestClientOptions(${q(url)}) { Timeout = ${timeSpan(request)} });
    var request = new RestRequest("", Method.${member});
    ${headersBesideType.map(([name, value]) => `request.AddHeader(${q(name)}, ${q(value)});`)}
    ${addRestSharpBody(body)}

    ${printsAsItArrives(request) ? printStream : printResponse}
  `
}

/**
 * The content is printed before `ThrowIfError`, so the text of a failed answer isn't lost.
 */
const printResponse = code`
  var response = await client.ExecuteAsync(request);
  Console.WriteLine(response.Content);
  response.ThrowIfError();
`

/** An answer that may never end, while it arrives. */
const printStream = code`
  var stream = await client.DownloadStreamAsync(request);
  await stream!.CopyToAsync(Console.OpenStandardOutput());
`

function addRestSharpBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['request.AddStringBody("", ContentType.Binary);']
    case 'text':
      return [`request.AddStringBody(${q(body.text)}, (ContentType)${q(body.mediaType)});`]
    // `ReadAllBytes` loads the whole file into memory before sending, unlike the stream that
    // `HttpClient` gets.
    case 'file':
      return [`request.AddBody(File.ReadAllBytes(${q(body.file.path)}), (ContentType)${q(body.mediaType)});`]
    case 'multipart':
      return [
        // Else fields without a file would go out as a mere form.
        ...(body.parts.some(({ file }) => file) ? [] : ['request.AlwaysMultipartFormData = true;']),
        ...body.parts.flatMap(addRestSharpPart),
      ]
  }
}

function addRestSharpPart({ name, text, type, file }: Part): string[] {
  // A file's type sits in `file.type`. A `type` on the part itself stops here, before the file
  // branch is reached.
  if (type) {
    throw new Error('RestSharp cannot send a form field with a media type of its own; use HttpClient instead')
  }
  return file
    ? [
        `request.AddFile(${q(name)}, () => File.OpenRead(${q(file.path)}), ${q(file.name)}, (ContentType)${q(file.type)});`,
      ]
    : [`request.AddParameter(${q(name)}, ${q(text)});`]
}
