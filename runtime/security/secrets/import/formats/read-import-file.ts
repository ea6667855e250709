import { throwBadRequest } from '../../../../../common/errors.ts';
import { asObject, asObjects, isPlainObject, type JsonObject, tryParseJson } from '../../../../../common/json.ts';
import { maxImportChars } from '../../../../../common/records/secret.ts';
import { isSensitiveName } from '../../../../../common/redaction/sensitive-names.ts';
import { type NamedValue, parseSecretsText } from '../../../../../common/secrets/parse-secrets-text.ts';
import { minValueChars } from '../../masking/spelling.ts';
import { fitItem } from './fit-item.ts';
import { envFormat, jsonFormat } from './format-names.ts';
import {
  type CardItem,
  checkEntryCount,
  cleanCell,
  type ImportItem,
  importRowLimit,
  type LoginItem,
  type ReadEntry,
  type SkippedEntry,
  skippedEntry,
} from './import-item.ts';
import { readPasswordCsv } from './password-csv.ts';

const settingName = /(?:^|_)(?:url|uri|host|port|path|dir|file|endpoint|domain|timeout|ttl|enabled)$/i;

const skipReasons = new Map<unknown, string>([
  [1, 'a login without a password'],
  [2, 'a secure note'],
  [3, 'a card without a number'],
  [4, 'an identity'],
]);

interface ImportFile {
  format: string;
  items: ImportItem[];
  skipped: SkippedEntry[];
}

/** A refusal is always in our own words: a parser's would quote the file, and with it a password. */
export function readImportFile(text: string, fileName?: string): ImportFile {
  if (text.length > maxImportChars) throwBadRequest('The file is too large (at most 5 MB).');
  const { format, entries } = readEntries(text, fileName);
  return {
    format,
    items: entries.filter((entry) => entry.type !== 'skipped').map(fitItem),
    skipped: entries.filter((entry) => entry.type === 'skipped'),
  };
}

function readEntries(text: string, fileName?: string): { format: string; entries: ReadEntry[] } {
  const start = text.trimStart();
  if (start.startsWith('{')) return readJson(start);
  if (/^<(?:\?xml|KeePassFile)/i.test(start)) {
    throwBadRequest('KeePass XML is not read. In KeePass or KeePassXC export as CSV and choose that file.');
  }
  const entries = readPairs(text);
  return entries ? { format: envFormat, entries } : readPasswordCsv(text, fileName);
}

function readJson(text: string): { format: string; entries: ReadEntry[] } {
  const file = tryParseJson(text);
  if (!isPlainObject(file)) throwBadRequest('The JSON file could not be read.');
  // An export that is locked by a password has no list of items at all.
  if (file.encrypted === true) {
    throwBadRequest(
      'This Bitwarden export is encrypted. Export it again as "JSON" or ".csv" (not the encrypted format).',
    );
  }
  if (Array.isArray(file.items)) return { format: 'Bitwarden', entries: readBitwardenJson(file, file.items) };
  const entries =
    readPairs(text) ??
    throwBadRequest(
      'This JSON file is no Bitwarden export and no list of names with text values. Export the passwords as CSV and choose that file.',
    );
  return { format: jsonFormat, entries };
}

function readPairs(text: string): ReadEntry[] | undefined {
  const pairs = parseSecretsText(text);
  checkEntryCount(pairs?.length ?? 0);
  return pairs?.map(({ name, value }) => {
    const reason = keyValueSkipReason({ name, value }, minValueChars);
    return reason ? skippedEntry(name, reason) : { type: 'value', name, value };
  });
}

/** Why a pair of a `.env` or JSON file is not taken as a secret; nothing when it is one. */
function keyValueSkipReason({ name, value }: NamedValue, minChars: number): string | undefined {
  const { length } = value.trim();
  if (length === 0) return 'the value is empty';
  if (length < minChars) {
    return `the value is only ${length} characters (at least ${minChars} are needed so it can be masked)`;
  }
  const words = name.replace(/(?<=[a-z\d])(?=[A-Z])|[.-]/g, '_');
  if (looksSecretByName(words, value) || credentialLikeId(words, value.trim())) return undefined;
  return 'looks like a plain setting, not a secret (its name has no key, token, secret, password or similar word, and the value is no long credential-like id) – rename it, or add it with secrets.save';
}

function looksSecretByName(words: string, value: string): boolean {
  if (/:\/\/[^/@:\s]*:[^/@\s]+@/.test(value)) return true;
  return isSensitiveName(words, 'web') && (!settingName.test(words) || /webhook|dsn/i.test(words));
}

function credentialLikeId(words: string, value: string): boolean {
  if (!/(?:^|_)id$/i.test(words) || !/^[\w.~-]{32,}={0,2}$/.test(value)) return false;
  const digits = value.replace(/\D/g, '').length;
  const [lower, upper] = [/[a-z]/.test(value), /[A-Z]/.test(value)];
  return digits > 0 && (lower || upper) && (digits * 5 >= value.length || (lower && upper));
}

function readBitwardenJson(file: JsonObject, items: readonly unknown[]): ReadEntry[] {
  const folders = new Map(asObjects(file.folders).map(({ id, name }) => [id, cleanCell(name)]));
  return items.map((given, index) => {
    const item = asObject(given);
    const name = cleanCell(item.name);
    const skip = (reason: string) => skippedEntry(name ?? 'unnamed item', reason);
    if (index >= importRowLimit) return skip(`the file has more than ${importRowLimit} entries`);
    const read = item.type === 1 ? readLogin(asObject(item.login)) : item.type === 3 && readCard(asObject(item.card));
    if (!read) return skip(skipReasons.get(item.type) ?? 'an item of an unknown type');
    const leftOut = [
      ...(read.leftOut ?? []),
      ...ifAny(item.fields, 'its custom fields'),
      ...ifAny(item.passwordHistory, 'its earlier passwords'),
      ...ifAny(item.attachments, 'its attachments'),
    ];
    return { ...read, name, notes: cleanCell(item.notes), folder: folders.get(item.folderId), leftOut };
  });
}

function readLogin({ password, username, totp, uris, fido2Credentials }: JsonObject): LoginItem | undefined {
  if (typeof password !== 'string' || !password) return undefined;
  const [url, ...moreUrls] = asObjects(uris).flatMap(({ uri }) => cleanCell(uri) ?? []);
  const leftOut = [...ifAny(moreUrls, 'its further addresses'), ...ifAny(fido2Credentials, 'its passkey')];
  return { type: 'login', password, url, username: cleanCell(username), totp: cleanCell(totp), leftOut };
}

function readCard(card: JsonObject): CardItem | undefined {
  const [number, holder, cvc] = [card.number, card.cardholderName, card.code].map(cleanCell);
  if (!number) return undefined;
  const [month, year] = [card.expMonth, card.expYear].map((part) => cleanCell(String(part ?? '')));
  const expiry = month && year ? `${month.padStart(2, '0')}/${year.slice(-2)}` : undefined;
  return { type: 'card', number, holder, cvc, expiry, leftOut: !expiry && (month || year) ? ['its expiry'] : [] };
}

function ifAny(list: unknown, what: string): string[] {
  return Array.isArray(list) && list.length > 0 ? [what] : [];
}
