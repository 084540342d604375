/*
 * States what common Python functions return, by type and not by content. Most entries go through
 * `gives`, which ignores the arguments and yields a value of a fixed schema. The `dumps` family
 * differs: it passes its data to `asText`, so that what was written stays known.
 */
import type { Knowledge, Native } from '../program/natives'
import { asText, list, shaped, unknown } from '../program/values'
import { binary, boolean, each, integer, number, string } from '../types/basics'

// What functions of the standard library give, where their arguments say no more.

const gives =
  (schema: Parameters<typeof shaped>[0]): Native =>
  () =>
    shaped(schema)

export const pythonStandard: Knowledge = {
  calls: {
    ...each('json.dumps simplejson.dumps ujson.dumps json.JSONEncoder.encode', (({
      args: [data = unknown],
    }) => asText(data)) as Native),
    ...each(
      'time.time time.monotonic time.perf_counter random.random random.uniform math.sqrt',
      gives(number),
    ),
    ...each(
      'random.randint random.randrange math.ceil math.floor os.getpid time.time_ns sys.getsizeof',
      gives(integer),
    ),
    ...each(
      'secrets.token_urlsafe secrets.token_hex socket.gethostname time.strftime time.ctime platform.system platform.platform platform.python_version os.getcwd urllib.parse.quote urllib.parse.urlencode html.escape textwrap.dedent traceback.format_exc',
      gives(string),
    ),
    ...each(
      'any all os.path.exists os.path.isfile os.path.isdir hmac.compare_digest secrets.compare_digest',
      gives(boolean),
    ),
    // The bounds are not read: `range(3)` and `range(n)` both give one integer that stands for
    // each item, in a list of open length.
    range: () => list([shaped(integer)], true),
    ...each('secrets.token_bytes os.urandom', gives(binary)),
  },
}
