/*
 * Maps names of PHP functions to natives that ignore their arguments and give only the type of the
 * result. `phpLibrary` spreads this table after `phpReturns` and before its own entries, so a name
 * found in several of them takes the last one.
 */
import type { Native } from '../program/natives'
import { list, shaped, type Value } from '../program/values'
import { boolean, each, integer, number, string } from '../types/basics'

// Of most functions that PHP has, what they give back is enough.

const gives = (value: () => Value): Native => value

/**
 * The types follow PHP: `round`, `floor` and `ceil` stand under number because they give floats
 * there, `strtotime` under integer. Functions that give lists have open ones, as neither the texts
 * nor their count is known.
 */
export const phpFunctions: Record<string, Native> = {
  ...each(
    'str_replace str_ireplace preg_replace preg_replace_callback implode join number_format nl2br strip_tags htmlspecialchars htmlentities html_entity_decode addslashes md5 sha1 hash hash_hmac crc32b bin2hex base64_encode base64_decode urlencode rawurlencode urldecode rawurldecode http_build_query uniqid ucwords str_pad str_repeat strrev gettype get_class gmdate serialize ltrim rtrim chr dechex money_format vsprintf mb_convert_encoding mb_convert_case iconv php_uname phpversion',
    gives(() => shaped(string)),
  ),
  ...each(
    'mb_strlen strtotime filesize filemtime random_int rand mt_rand crc32 ip2long ord bindec hexdec memory_get_usage similar_text levenshtein',
    gives(() => shaped(integer)),
  ),
  ...each(
    'round floor ceil array_sum array_product fmod sqrt pow microtime disk_free_space disk_total_space',
    gives(() => shaped(number)),
  ),
  ...each(
    'is_string is_numeric is_int is_bool is_object is_callable file_exists is_file is_dir str_contains str_starts_with str_ends_with checkdate class_exists method_exists property_exists function_exists ctype_digit ctype_alpha ctype_alnum hash_equals password_verify is_a',
    gives(() => shaped(boolean)),
  ),
  ...each(
    'str_split mb_str_split scandir preg_split',
    gives(() => list([shaped(string)], true)),
  ),
}
