import { code, spaced } from '../code'
import { quoteVerbatimCSharp as q } from '../literals'
import { pathNote, pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { singleLineText } from '../text'
import { resolveTimeoutWithin32Bits } from '../timeout'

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
  const span = timeSpan(request)
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  return code`
    using System;
    using System.IO;
    using System.Net.Http;
    using System.Net.Http.Headers;
    using System.Text;
    using System.Threading;
    using System.Threading.Tasks;

    // Requires .NET 8 SDK or later.
    // Create and run with: dotnet new console && dotnet run
    // Standard HTTP proxy environment variables are honored.
    internal static class Program
    {
        private static async Task<int> Main()
        {
            using var client = new HttpClient
            {
                Timeout = ${span},
            };
            using var message = new HttpRequestMessage(
                new HttpMethod(${q(method)}),
                ${q(url)});
            using var cancellation =
                new CancellationTokenSource(${span});

            try
            {
                ${spaced(setContent(body))}
                ${spaced(headersBesideType.flatMap(addHeader(body.kind !== 'none')))}
                using var response = await client.SendAsync(
                    message,
                    HttpCompletionOption.ResponseHeadersRead,
                    cancellation.Token);
                var responseText =
                    await response.Content.ReadAsStringAsync(cancellation.Token);

                if (!response.IsSuccessStatusCode)
                {
                    Console.Error.WriteLine(
                        $"HTTP {(int)response.StatusCode} " +
                        $"{response.ReasonPhrase}: {responseText}");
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

function setContent(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['message.Content = new ByteArrayContent(Array.Empty<byte>());']
    case 'text':
      return stringContent(body)
    case 'file':
      return code`
        ${pathNotes(body).map((note) => `// ${note}`)}
        message.Content = new StreamContent(File.OpenRead(${q(body.file.path)}));
        message.Content.Headers.ContentType =
            MediaTypeHeaderValue.Parse(${q(body.mediaType)});
      `
    case 'multipart':
      return [
        'using var multipart = new MultipartFormDataContent();',
        ...body.parts.flatMap(addPart),
        'message.Content = multipart;',
      ]
  }
}

/** The constructor of `StringContent` refuses a media type with parameters. */
export const hasParameters = (mediaType: string): boolean => mediaType.includes(';')

const stringContent = ({ text, mediaType }: { text: string; mediaType: string }): string[] =>
  hasParameters(mediaType)
    ? code`
        message.Content = new StringContent(
            ${q(text)},
            Encoding.UTF8);
        message.Content.Headers.ContentType =
            MediaTypeHeaderValue.Parse(${q(mediaType)});
      `
    : code`
        message.Content = new StringContent(
            ${q(text)},
            Encoding.UTF8,
            ${q(mediaType)});
      `

function addPart(part: Part, index: number): string[] {
  const { name, text, type, file } = part
  if (!file) {
    return code`
      multipart.Add(
          new StringContent(${q(text)}${type ? `, Encoding.UTF8, ${q(type)}` : ''}),
          ${q(name)});
    `
  }
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    using var fileStream${index} = File.OpenRead(${q(file.path)});
    using var fileContent${index} = new StreamContent(fileStream${index});
    fileContent${index}.Headers.ContentType =
        MediaTypeHeaderValue.Parse(${q(file.type)});
    multipart.Add(
        fileContent${index},
        ${q(name)},
        ${q(file.name)});
  `
}

export const ignoredHeader = (name: string): string => `Ignored invalid header: ${singleLineText(name)}`

/** Some headers belong to the content: what the message refuses is offered to it. */
const addHeader =
  (hasContent: boolean) =>
  ([name, value]: Pair, index: number): string[] => {
    const added = `headerAdded${index}`
    const offerToContent = code`
      if (!${added})
      {
          ${added} = message.Content!.Headers.TryAddWithoutValidation(
              ${q(name)},
              ${q(value)});
      }
    `
    return code`
      var ${added} = message.Headers.TryAddWithoutValidation(
          ${q(name)},
          ${q(value)});
      ${hasContent && offerToContent}
      if (!${added})
      {
          Console.Error.WriteLine(
              ${q(ignoredHeader(name))});
      }
    `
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
