import { statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import { dropUndefined } from '../../../../../common/columns.ts';
import {
  asNumber,
  asObject,
  asText,
  isPlainObject,
  type JsonObject,
  trimmed,
  tryParseJson,
} from '../../../../../common/json.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { readFileSync } from '../../../../../machine/files/open-file.ts';
import { samePath } from '../../../../../machine/files/path-keys.ts';
import { readJsonFile } from '../../../../../machine/files/read-json-file.ts';
import { writeBytesAtomic } from '../../../../../machine/files/write-file-atomic.ts';
import type { Outside } from '../../../../outside/outside.ts';
import { cliConfigDir, type LoginPlace, loginFiles } from './home-places.ts';

/** Whose login a CLI's files hold. `who` is the organisation or account behind the address. */
export interface LoginIdentity {
  email?: string;
  who?: string;
}

/** `at` is the time of the login's last renewal, and 0 without a login. */
export type HeldLogin = LoginIdentity & { at: number };

export function sameEmail(a: string | undefined, b: string | undefined): boolean {
  return !!a && !!b && a.trim().toLowerCase() === b.trim().toLowerCase();
}

/** An owner that one side doesn't know may be the other's. */
export function isSameLogin(a: LoginIdentity, b: LoginIdentity): boolean {
  if (a.who && b.who) return a.who === b.who && (!a.email || !b.email || sameEmail(a.email, b.email));
  return sameEmail(a.email, b.email);
}

/** Both say whose they are: enough to let one use what lies in the other's home. */
export function isSurelySame(a: LoginIdentity, b: LoginIdentity): boolean {
  return !!a.who && a.who === b.who && sameEmail(a.email, b.email);
}

/** Never holds a token. */
export function heldLogin(place: LoginPlace, outside: Outside): HeldLogin {
  const { provider, home } = place;
  const folder = cliConfigDir(place, outside);
  if (!folder) return { at: 0 };
  const [first] = loginFiles(provider);
  const login = (first ? readLoginFile(join(folder, first))?.login : undefined) ?? { at: 0 };
  if (provider === 'claude') {
    const settings = readJsonFile(join(home ?? (outside.env.CLAUDE_CONFIG_DIR || outside.home), '.claude.json'));
    const { emailAddress, organizationUuid } = asObject(asObject(settings).oauthAccount);
    return { at: login.at, ...identity(emailAddress, organizationUuid) };
  }
  if (provider !== 'gemini-cli') return login;
  return { ...login, ...identity(asObject(readJsonFile(join(folder, 'google_accounts.json'))).active) };
}

/** When the login's token ends; nothing where its files don't say. */
export function loginExpiry(place: LoginPlace, outside: Outside): number | undefined {
  const folder = cliConfigDir(place, outside);
  const [first] = loginFiles(place.provider);
  const login = asObject(folder && first ? readJsonFile(join(folder, first)) : undefined);
  const { expiresAt } = asObject(login.claudeAiOauth);
  return asNumber(expiresAt) ?? tokenExpiry(asText(asObject(login.tokens).access_token));
}

/** Of a token that says so itself. */
export function tokenExpiry(token: string): number | undefined {
  const { exp } = asObject(tryParseJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()));
  return typeof exp === 'number' && Number.isFinite(exp) && exp > 0 ? exp * 1000 : undefined;
}

/** Says whether it copied. A login is replaced only by a newer one of the same owner. */
export function copyNewerLogin([first, ...others]: string[], fromHome: string, toHome: string): boolean {
  if (!first || samePath(fromHome, toHome)) return false;
  const source = readLoginFile(join(fromHome, first));
  if (!source || compareLogins(readLoginFile(join(toHome, first))?.login, source.login) !== 'take') return false;
  writeBytesAtomic(join(toHome, first), source.bytes);
  for (const name of others) {
    const bytes = attempt(() => readFileSync(join(fromHome, name)));
    if (bytes) writeBytesAtomic(join(toHome, name), bytes);
  }
  return true;
}

/** A login that names no owner may be an API key, which must not take a plan's place. */
export function compareLogins(current: HeldLogin | undefined, incoming: HeldLogin): 'take' | 'older' | 'other' {
  if (!current) return 'take';
  if (current.who && current.who !== incoming.who) return 'other';
  if (current.email && !sameEmail(current.email, incoming.email)) return 'other';
  return incoming.at > current.at ? 'take' : 'older';
}

function readLoginFile(path: string): { login: HeldLogin; bytes: Buffer } | undefined {
  return attempt(() => {
    const stats = statSync(path);
    if (!stats.isFile() || stats.size > mebibyte) return undefined;
    const bytes = readFileSync(path);
    const json = tryParseJson(bytes.toString());
    if (!isPlainObject(json) || Object.keys(json).length === 0) return undefined;
    const at = Date.parse(asText(json.last_refresh)) || stats.mtimeMs;
    return { login: { at, ...loginIdentity(json) }, bytes };
  });
}

/** As far as the CLI's first file says it. */
export function loginIdentity(json: JsonObject): LoginIdentity {
  const tokens = asObject(json.tokens ?? json);
  const [, payload = ''] = asText(tokens.id_token).split('.');
  const claims = asObject(tryParseJson(Buffer.from(payload, 'base64url').toString()));
  return identity(claims.email ?? json.email, tokens.account_id ?? claims.sub);
}

function identity(email: unknown, who?: unknown): LoginIdentity {
  return dropUndefined({ email: trimmed(email) || undefined, who: trimmed(who) || undefined });
}
