import type { JsonObject } from '../../base/record'
import { recordOf } from '../../base/record'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import { list, oneOf, shaped, type Typed, text, type Value } from '../program/values'
import { boolean, double, each, format, int32, int64, string } from '../types/basics'
import { csharpName, csharpTypes } from '../types/csharp'
import { isReference } from '../types/csharp-references'

// What the standard library of C# gives back, and what ASP.NET keeps of people: enough to say what an answer holds.

const date = format('date-time')

/** `MediaTypeNames.Application.Json` */
const mediaTypes = {
  'Application.FormUrlEncoded': 'application/x-www-form-urlencoded',
  'Application.Json': 'application/json',
  'Application.Octet': 'application/octet-stream',
  'Application.Pdf': 'application/pdf',
  'Application.ProblemJson': 'application/problem+json',
  'Application.Xml': 'application/xml',
  'Application.Zip': 'application/zip',
  'Image.Gif': 'image/gif',
  'Image.Jpeg': 'image/jpeg',
  'Image.Png': 'image/png',
  'Image.Svg': 'image/svg+xml',
  'Image.Webp': 'image/webp',
  'Multipart.FormData': 'multipart/form-data',
  'Text.Css': 'text/css',
  'Text.Csv': 'text/csv',
  'Text.EventStream': 'text/event-stream',
  'Text.Html': 'text/html',
  'Text.JavaScript': 'text/javascript',
  'Text.Plain': 'text/plain',
  'Text.RichText': 'text/richtext',
  'Text.Xml': 'text/xml',
}
const texts: JsonObject = { type: 'array', items: string }

/** A method that a program adds itself comes before one of these. */
const unlessOwn =
  (native: Native): Native =>
  (call) => {
    const { tracer, module, self, args } = call
    const name = `${call.data ?? ''}`
    const own = name && self ? tracer.names.methods.extensions(module, name)[0] : undefined
    return own ? tracer.invoke(own, { ...call, self: undefined, args: [self!, ...args] }) : native(call)
  }

const methods = (names: string, schema: JsonObject): Record<string, Native> =>
  Object.fromEntries(
    names
      .split(' ')
      .map((name) => [
        `any.${name}`,
        (call: Call) => unlessOwn(() => shaped(schema))({ ...call, data: name }),
      ]),
  )

const functions = (names: string, schema: JsonObject): Record<string, Native> =>
  each(names, () => shaped(schema))

// ---- People

const managers = ['UserManager', 'SignInManager', 'RoleManager']

/** `UserManager<Account>` finds accounts. */
const person: Native = ({ tracer, self }) => {
  const one = oneOf(self)
  const [typed] = (one.is === 'outside' && one.types) || []
  return typed && tracer.instance(typed)
}
const people: Property = (self, tracer) => {
  const [typed] = (self.is === 'outside' && self.types) || []
  return typed && list([tracer.instance(typed)], true)
}

const done = csharpTypes.basics.IdentityResult!
const account: Record<string, Native> = {
  ...each(
    'FindByIdAsync FindByEmailAsync FindByNameAsync FindByLoginAsync GetUserAsync GetTwoFactorAuthenticationUserAsync',
    person,
  ),
  ...functions(
    'GetUserId GetUserName GetUserIdAsync GetUserNameAsync GetEmailAsync GetPhoneNumberAsync GetAuthenticatorKeyAsync GenerateEmailConfirmationTokenAsync GeneratePasswordResetTokenAsync GenerateTwoFactorTokenAsync GenerateChangeEmailTokenAsync GenerateUserTokenAsync GetSecurityStampAsync',
    string,
  ),
  ...functions(
    'CheckPasswordAsync HasPasswordAsync IsInRoleAsync IsEmailConfirmedAsync IsPhoneNumberConfirmedAsync GetTwoFactorEnabledAsync IsLockedOutAsync VerifyTwoFactorTokenAsync VerifyUserTokenAsync RoleExistsAsync IsTwoFactorClientRememberedAsync',
    boolean,
  ),
  ...functions('GetRolesAsync GenerateNewTwoFactorRecoveryCodesAsync GetValidTwoFactorProvidersAsync', texts),
  ...functions(
    'CreateAsync UpdateAsync DeleteAsync AddToRoleAsync AddToRolesAsync RemoveFromRoleAsync RemoveFromRolesAsync ConfirmEmailAsync ResetPasswordAsync ChangePasswordAsync AddPasswordAsync SetTwoFactorEnabledAsync SetLockoutEndDateAsync SetUserNameAsync SetEmailAsync',
    done,
  ),
}

// ---- Members

const parts: Record<string, JsonObject> = {
  ...each(
    'Year Month Day Hour Minute Second Millisecond DayOfYear Length Count Days Hours Minutes Seconds',
    int32,
  ),
  ...each('Ticks TickCount64', int64),
  ...each('TotalSeconds TotalMinutes TotalHours TotalDays TotalMilliseconds', double),
  ...each('Date UtcDateTime LocalDateTime DateTime', date),
  TimeOfDay: string,
  HasValue: boolean,
}

/** What a type has of one of a package that it builds on: `account.Email` */
function inherited(tracer: Tracing, typed: Typed, name: string, depth = 0): JsonObject | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'form' || depth > 5) return undefined
  if (meaning.is === 'foreign') {
    if (name === 'Message' && meaning.name.endsWith('Exception')) return string
    const { properties } = csharpTypes.basics[meaning.name] ?? {}
    const found = recordOf(properties)[csharpName(name)]
    return found === undefined ? undefined : recordOf(found)
  }
  for (const base of tracer.meanings.bases(meaning)) {
    const found = inherited(tracer, base, name, depth + 1)
    if (found) return found
  }
  return undefined
}

const typeOf = (value: Value): Typed | undefined =>
  value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined

const member: Property = (value, tracer, name) => {
  const typed = typeOf(value)
  const own = typed && inherited(tracer, typed, name)
  if (own) return shaped(own)
  // `order.SoldAt.Value`, where that may be null
  if (name === 'Value' && typed?.type.is === 'nullable')
    return tracer.instance({ ...typed, type: typed.type.of })
  const isPlain =
    value.is === 'shaped'
      ? /^(?:string|integer|number)$/.test(`${value.schema.type}`)
      : typed !== undefined && (typed.type.is === 'nullable' || !isReference(tracer, typed))
  return isPlain && Object.hasOwn(parts, name) ? shaped(parts[name]!) : undefined
}

export const csharpStandard: Knowledge = {
  calls: {
    ...methods(
      'AddDays AddHours AddMinutes AddMonths AddSeconds AddMilliseconds AddYears AddTicks ToLocalTime ToUniversalTime ToDateTime',
      date,
    ),
    ...methods('ToUnixTimeSeconds ToUnixTimeMilliseconds', int64),
    ...methods('GetHashCode CompareTo IndexOf LastIndexOf', int32),
    ...methods(
      'ToUpper ToUpperInvariant ToLower ToLowerInvariant Trim TrimStart TrimEnd Replace Substring PadLeft PadRight Insert Normalize ToShortDateString ToLongDateString ToShortTimeString WriteToken GetDisplayUrl GetEncodedUrl',
      string,
    ),
    ...methods('Split', texts),
    // `policy.ExecuteAsync(() => cars.Find(id))` tries it several times, or in one transaction.
    ...each(
      'any.Execute any.ExecuteAsync',
      unlessOwn(({ tracer, args, module }) => {
        const tried = args.find((one) => oneOf(one).is === 'function')
        return tried && tracer.call(tried, [], module)
      }),
    ),
    ...methods('EndsWith HasFlag Equals TryGetValue', boolean),
    ...functions(
      'Convert.ToBase64String Convert.ToHexString Convert.ToString Path.Combine Path.GetTempPath Path.GetRandomFileName Path.GetFullPath Path.GetDirectoryName Encoding.UTF8.GetString Encoding.ASCII.GetString Regex.Replace WebUtility.HtmlEncode WebUtility.UrlEncode HttpUtility.UrlEncode Uri.EscapeDataString File.ReadAllText File.ReadAllTextAsync JsonSerializer.Serialize JsonConvert.SerializeObject Environment.GetEnvironmentVariable Base64UrlEncoder.Encode WebEncoders.Base64UrlEncode',
      string,
    ),
    ...functions(
      'Math.Round Math.Pow Math.Sqrt Convert.ToDouble Convert.ToDecimal double.Parse decimal.Parse',
      double,
    ),
    ...functions('Convert.ToInt64 Random.Shared.Next', int64),
    ...functions(
      'File.Exists Directory.Exists string.IsNullOrEmpty string.IsNullOrWhiteSpace Regex.IsMatch string.Equals',
      boolean,
    ),
    ...functions(
      'DateTime.Parse DateTime.ParseExact DateTimeOffset.Parse DateTimeOffset.FromUnixTimeSeconds DateTimeOffset.FromUnixTimeMilliseconds',
      date,
    ),
    ...functions('Guid.Parse Guid.CreateVersion7', format('uuid')),
    ...functions('Directory.GetFiles Directory.GetDirectories File.ReadAllLines Enum.GetNames', texts),
    ...methodsOf(managers, account),
  },
  members: {
    'any.*': member,
    ...methodsOf(managers, each('Users Roles', people)),
    ...Object.fromEntries(
      Object.entries(mediaTypes).map(([name, type]) => [`MediaTypeNames.${name}`, () => text(type)]),
    ),
    ...each('DateTime.Today DateTimeOffset.Now', () => shaped(date)),
    ...each(
      'Environment.MachineName Environment.NewLine Environment.CurrentDirectory Path.DirectorySeparatorChar',
      () => shaped(string),
    ),
    ...each('Environment.TickCount64 Environment.WorkingSet', () => shaped(int64)),
    ...each('Environment.ProcessorCount Environment.ProcessId', () => shaped(int32)),
  },
}
