import { serverFields } from '../../../common/connectors/server-entry.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { isAppSecretName } from '../../../common/secrets/app-secret-names.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { parseProjectionRules } from './projection-rules.ts';

const members = Object.entries(serverFields);
const schemeWord = /^(bearer|token|basic)\s+/i;

export function isSensitiveHeader(name: string): boolean {
  return isAppSecretName(name) || /authorization/i.test(name);
}

/** A header's credential without the word that says its kind. */
export function credentialOf(value: string): string {
  return value.trim().replace(schemeWord, '');
}

/** Refuses an entry that is not exactly one remote server or one local program, or that holds a key in the clear. */
export function checkNewEntry(entry: JsonObject): void {
  const { resultProjection, url, serverUrl, command } = entry;
  if (Object.keys(entry).some((key) => !members.some(([name, { isAdded }]) => isAdded && name === key))) {
    throwBadRequest('Connector entry has unsupported fields.');
  }
  if (resultProjection !== undefined && parseProjectionRules(resultProjection) === 'invalid') {
    throwBadRequest('Invalid connector resultProjection rules.');
  }
  if (url !== undefined && serverUrl !== undefined) throwBadRequest('Use either url or serverUrl, not both.');
  const address = url ?? serverUrl;
  const has = (kind: 'server' | 'program') =>
    members.some(([name, { of }]) => of === kind && entry[name] !== undefined);
  if (typeof address === 'string' && !has('program')) checkServer(address, entry);
  else if (typeof command === 'string' && !has('server')) checkProgram(command, entry);
  else throwBadRequest('Connector entry must describe either one HTTP server or one local command.');
}

function checkServer(address: string, { headers }: JsonObject): void {
  const url = tryParseUrl(address.trim());
  if (!url) throwBadRequest('Connector URL is invalid.');
  if (!/^https?:$/.test(url.protocol) || url.username || url.password || !url.hostname) {
    throwBadRequest('Connector URL must be HTTP(S) without embedded credentials.');
  }
  const texts = textMembers(headers, 'Connector headers must contain text values.');
  if (texts.some(([name, value]) => isSensitiveHeader(name) && !isPlaceForSecret(value))) {
    throwBadRequest('Sensitive headers must use a Secrets handle.');
  }
}

function checkProgram(command: string, { args, cwd, env }: JsonObject): void {
  if (!command.trim()) throwBadRequest('Connector command is required.');
  if (args !== undefined && !(Array.isArray(args) && args.every((arg) => typeof arg === 'string'))) {
    throwBadRequest('Connector arguments must be strings.');
  }
  const texts = textMembers(env, 'Connector env must contain text values.');
  if (cwd !== undefined && !(typeof cwd === 'string' && cwd.trim())) {
    throwBadRequest('Connector working directory must be text.');
  }
  if (texts.some(([name, value]) => isAppSecretName(name) && !isPlaceForSecret(value))) {
    throwBadRequest('Sensitive environment values must use a Secrets handle.');
  }
}

function textMembers(value: unknown, refusal: string): [string, string][] {
  if (value === undefined) return [];
  const members = isPlainObject(value) ? Object.entries(value) : throwBadRequest(refusal);
  const isTexts = (entries: [string, unknown][]): entries is [string, string][] =>
    entries.every(([, member]) => typeof member === 'string');
  return isTexts(members) ? members : throwBadRequest(refusal);
}

/** A handle, also behind a scheme word, or an environment placeholder. */
function isPlaceForSecret(value: string): boolean {
  return secretIdOf(credentialOf(value)) !== undefined || /^\$\{[A-Za-z_]\w*\}$/.test(value);
}
