import type { JsonObject } from '../../base/record'
import { boolean, format, int64, integer, number, string } from './basics'

// What functions of the standard library and of well-known packages give, by their names.

const results: readonly (readonly [RegExp, JsonObject])[] = [
  [/^(?:hex|base(?:32|64))\.(?:\w+\.)*EncodeToString$/, string],
  [
    /^(?:strings|filepath|path|html|template|bcrypt|strconv)\.(?!Parse|Atoi|Index|Count|Split|Fields)\w+$/,
    string,
  ],
  [/^strings\.(?:Split\w*|Fields)$/, { type: 'array', items: string }],
  [/^(?:strings|bytes)\.(?:\w*Index\w*|Count)$/, integer],
  [/^(?:fmt|i18n)\.Sprint\w*$/, string],
  [/^os\.(?:Getenv|Hostname|Getwd|TempDir)$|^runtime\.Version$/, string],
  [/^url\.(?:Query|Path)\w*$/, string],
  [/^(?:uuid\.New\(\)|uuid)\.(?:String|NewString)$/, format('uuid')],
  [/\.(?:SignedString|String|Hex|Error)$/, string],
  // Of the contexts of frameworks
  [
    /\.(?:GetString|ClientIP|RemoteIP|RealIP|FullPath|ContentType|Hostname|OriginalURL|BaseURL|UserAgent|Referer|Scheme)$/,
    string,
  ],
  [/\.GetU?[Ii]nt(?:64)?$/, integer],
  [/\.GetBool$/, boolean],
  [/^math\.\w+$|\.(?:Seconds|Minutes|Hours)$/, number],
  [/^runtime\.Num\w+$|^(?:int|uint|len|cap)$/, integer],
  [/^u?int(?:8|16|32|64)$|^atomic\.(?:Add|Load)\w+$|^atomic\.U?[Ii]nt\d+\.(?:Load|Add)$/, int64],
  [/^time\.(?:Since|Until)$|\.(?:Unix\w*|Milliseconds|Microseconds|Nanoseconds)$/, int64],
  [/\.(?:Year|Day|Hour|Minute|Second|YearDay)$/, integer],
  [/^atomic\.Bool\.Load$|^(?:strings|slices)\.(?:Has\w+|Contains\w*|Equal\w*)$/, boolean],
  [/^float(?:32|64)$/, number],
]

/** @param path of the call: `hex.EncodeToString()` */
export const goResult = (path: string): JsonObject | undefined =>
  results.find(([pattern]) => pattern.test(path.slice(0, -2)))?.[1]
