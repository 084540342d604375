import { code, spaced } from '../code'
import { quoteVerbatimCSharp as q } from '../literals'
import { pathNote, pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { singleLineText } from '../text'
import { printsAsItArrives, resolveTimeoutWithin32Bits } from '../timeout'

function timeSpan(request: SnippetRequest): string {
  const timeoutMs = resolveTimeoutWithin32Bits(request, 'C# timeoutMs must not exceed 2147483647')
  return timeoutMs === 0 ? 'Timeout.InfiniteTimeSpan' : `TimeSpan.FromMilliseconds(${timeoutMs})`
}

const failureHandlers = code`
  catch (OperationCanceledException exception)
  {
      Console.Error.WriteLine($"Request timed out: {exception.Message}");
      return 1;
  }
  catch (Exception exception)
  {
      Console.Error.WriteLine($"Request failed: {exception.Message}");
      return 1;
  }
`

export function httpClient(request: SnippetRequest): string[] {
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const isStream = printsAsItArrives(request)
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
    if (isOfContent && !hasContent)
      return `// Without a body, HttpClient can't send the header ${singleLineText(name)}.`
    return `request${isOfContent ? '.Content' : ''}.Headers.TryAddWithoutValidation(${q(name)}, ${q(value)});`
  }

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
  const span = timeSpan(request)
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const member = restSharpMethods.find((name) => name.toUpperCase() === method)
  if (!member) throw new Error('RestSharp 112 does not support this HTTP method; use HttpClient instead')
  return code`
    using System;
    using System.Threading;
    using System.Threading.Tasks;
    using RestSharp;

    // Requires .NET 8 and RestSharp 112.x.
    // Add the dependency with: dotnet add package RestSharp --version 112.1.0
    // Run with: dotnet run
    internal static class Program
    {
        private static async Task<int> Main()
        {
            var options = new RestClientOptions
            {
                BaseUrl = new Uri(${q(url)}),
                Timeout = ${span},
            };
            using var client = new RestClient(options);
            var requestMessage = new RestRequest(
                string.Empty,
                method: Method.${member});
            using var cancellation =
                new CancellationTokenSource(${span});

            ${spaced(headersBesideType.map(([name, value]) => `requestMessage.AddHeader(${q(name)}, ${q(value)});`))}
            ${spaced(addRestSharpBody(body))}
            try
            {
                var response = await client.ExecuteAsync(
                    requestMessage,
                    cancellation.Token);
                var responseText = response.Content ?? string.Empty;

                if (response.ResponseStatus != ResponseStatus.Completed)
                {
                    Console.Error.WriteLine(
                        $"Request {response.ResponseStatus}: " +
                        $"{response.ErrorMessage ?? "No response received"}");
                    return 1;
                }

                if (!response.IsSuccessful)
                {
                    Console.Error.WriteLine(
                        $"HTTP {(int)response.StatusCode} " +
                        $"{response.StatusDescription}: {responseText}");
                    return 1;
                }

                Console.Write(responseText);
                return 0;
            }
            ${failureHandlers}
        }
    }
  `
}

function addRestSharpBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['requestMessage.AddStringBody(@"", ContentType.Binary);']
    case 'text':
      return code`
        requestMessage.AddStringBody(
            ${q(body.text)},
            (ContentType)${q(body.mediaType)});
      `
    case 'file':
      return code`
        ${pathNotes(body).map((note) => `// ${note}`)}
        requestMessage.AddBody(
            System.IO.File.ReadAllBytes(${q(body.file.path)}),
            (ContentType)${q(body.mediaType)});
      `
    case 'multipart':
      return [
        // Else fields without a file would go out as a mere form.
        ...(body.parts.some(({ file }) => file) ? [] : ['requestMessage.AlwaysMultipartFormData = true;']),
        ...body.parts.flatMap(addRestSharpPart),
      ]
  }
}

function addRestSharpPart(part: Part): string[] {
  const { name, text, type, file } = part
  if (type) {
    throw new Error('RestSharp cannot send a form field with a media type of its own; use HttpClient instead')
  }
  if (!file) return [`requestMessage.AddParameter(${q(name)}, ${q(text)});`]
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    requestMessage.AddFile(
        ${q(name)},
        () => System.IO.File.OpenRead(${q(file.path)}),
        ${q(file.name)},
        (ContentType)${q(file.type)});
  `
}
