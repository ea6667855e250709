import { asObject, type JsonObject } from '../../../../../common/json.ts';
import { redactUrls } from '../../../../../common/redaction/redact-urls.ts';
import { isSensitiveName } from '../../../../../common/redaction/sensitive-names.ts';
import { isAppSecretName } from '../../../../../common/secrets/app-secret-names.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';

/** A key or token that an entry holds in the clear. */
interface ServerSecret {
  field: 'env' | 'headers';
  key: string;
  /** A scheme word such as "Bearer ", which stays in the entry. */
  prefix: string;
  value: string;
}

/** "AUTH_URL" and "KEY_FILE" name no secret. */
const plainEnding = /(url|uri|host|port|path|dir|folder|file|endpoint|domain|timeout|ttl|enabled)$/i;

export function looksSecret(name: string, value: string): boolean {
  // The runtime takes such a value only as a handle.
  if (isAppSecretName(name) || /authorization/i.test(name) || tryParseUrl(value.trim())?.password) return true;
  return namesSecret(name);
}

function namesSecret(name: string): boolean {
  return isSensitiveName(name, 'web') && !plainEnding.test(name);
}

export function isSecretValue(name: string, value: string): boolean {
  return isWritten(value) && looksSecret(name.trim(), value);
}

/** A placeholder is for the person to fill in, and a handle is one already. */
function isWritten(value: string): boolean {
  return value.trim() !== '' && !/secret:\/\/|\$\{/.test(value);
}

export function secretValuesOf(entry: JsonObject): ServerSecret[] {
  return (['env', 'headers'] as const).flatMap((field) =>
    Object.entries(asObject(entry[field])).flatMap(([key, sent]) => {
      if (typeof sent !== 'string' || !isSecretValue(key, sent)) return [];
      const prefix = (field === 'headers' && /^\s*(?:bearer|token|basic)\s+/i.exec(sent)?.[0]) || '';
      const value = sent.slice(prefix.length).trim();
      return value ? { field, key, prefix: prefix.trimStart(), value } : [];
    }),
  );
}

export const openKeyNote =
  'A key in the address or command stays in the file, where agents can read it. As a token, header or variable it goes into Secrets';

/** Whether a key stands where no handle can take its place: in the address, or among the words for a program. */
export function holdsOpenKey({ url, serverUrl, args = [] }: JsonObject): boolean {
  const words = [url, serverUrl, args].flat().filter((word) => typeof word === 'string');
  return words.some((word, at) => {
    if (redactUrls(word) !== word || /^authorization:\s*\S/i.test(word)) return true;
    const [, name = '', value = words[at + 1] ?? ''] = /^--?([a-z][\w-]*)(?:=(.*))?$/is.exec(word) ?? [];
    return namesSecret(name) && isWritten(value) && !value.startsWith('-');
  });
}

export function holdsHandle(entry: JsonObject): boolean {
  return JSON.stringify([entry.env, entry.headers]).includes('secret://');
}

/** A copy of the entry with a handle in the place of each secret. */
export async function withHandles(
  entry: JsonObject,
  idFor: (secret: ServerSecret) => string | Promise<string>,
): Promise<JsonObject> {
  const copy = structuredClone(entry);
  for (const secret of secretValuesOf(entry)) {
    const { field, key, prefix } = secret;
    asObject(copy[field])[key] = `${prefix}secret://${await idFor(secret)}`;
  }
  return copy;
}
