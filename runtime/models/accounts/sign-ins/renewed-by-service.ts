import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { asObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import type { Services } from '../../../services.ts';
import { engineOf } from '../account-engine.ts';
import { cliConfigDir, loginFiles } from './homes/home-places.ts';
import { heldLogin } from './homes/login-files.ts';

/** A token that ended long ago and says nothing else. */
const ended = `e30.${Buffer.from('{"exp":1}').toString('base64url')}.c2ln`;

/**
 * A login whose one use is to be renewed: without all that it says of its owner, and with a token that has ended. What
 * stands there afterwards came from the service. CLIs that are not here keep logins of a form that we can't strip.
 */
const stripped: Partial<Record<string, (login: JsonObject) => JsonObject>> = {
  codex({ tokens, auth_mode }) {
    const { refresh_token, account_id } = asObject(tokens);
    const renewable = { id_token: ended, access_token: ended, refresh_token, account_id };
    return { auth_mode, tokens: renewable, last_refresh: new Date(0).toISOString() };
  },
  claude: ({ claudeAiOauth }) => ({ claudeAiOauth: { ...asObject(claudeAiOauth), expiresAt: 1 } }),
  'gemini-cli': ({ refresh_token, scope, token_type }) => ({
    refresh_token,
    scope,
    token_type,
    access_token: ended,
    expiry_date: 1,
  }),
};

export interface RenewedLogin {
  /** As the service names it. */
  email: string;
  who?: string;
  at: number;
  files: Map<string, Buffer>;
  /** It has its place now, or is nobody's here. */
  forget(): void;
}

/**
 * Has the service renew a login that somebody else brought, in a home of its own, and say whose it is. Nothing where it
 * doesn't say so: the renewal may have used up the login, so the home stays and is asked again when the same one comes.
 */
export async function renewedByService(
  services: Pick<Services, 'engines' | 'outside' | 'paths'>,
  account: Account,
  login: Buffer,
): Promise<RenewedLogin | undefined> {
  const { provider } = account;
  const [first = '', ...others] = loginFiles(provider);
  const strip = stripped[provider];
  const engine = engineOf(services, provider);
  if (!strip || !engine) return undefined;
  const id = `renewal-${sha256Hex(login).slice(0, 16)}`;
  const home = join(services.paths.accounts, 'renewals', account.id, id);
  const place = { provider, home };
  const folder = cliConfigDir(place, services.outside) ?? home;
  const forget = () => void attempt(() => rmSync(dirname(home), { recursive: true, force: true }));
  if (!existsSync(join(folder, first))) {
    forget();
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileAtomic(join(folder, first), JSON.stringify(strip(asObject(tryParseJson(login.toString())))));
  }
  const answer = await engine.checkAccount({ ...account, id, home, email: undefined });
  const held = heldLogin(place, services.outside);
  const email = held.email ?? answer.email;
  if (!email) return undefined;
  const files = [first, ...others].flatMap((name) => {
    const bytes = attempt(() => readFileSync(join(folder, name)));
    return bytes ? [[name, bytes] as const] : [];
  });
  return { email, who: held.who, at: held.at, files: new Map(files), forget };
}
