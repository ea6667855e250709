import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { HttpFailure, httpJson } from '../../../net/outgoing/http-json.ts';
import { lanOrigin, parseSafeUrl } from '../../../net/outgoing/safe-url.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import type { SignInContext } from '../sign-in-context.ts';
import type { AppGrant, GrantFacts } from './registrations.ts';
import { dropRegistration, dropUnusedSecret, grantKey, isClientRefusal } from './registrations.ts';
import { clientProof, signInServer, type TokenAnswer, tokenRequest } from './token-request.ts';

interface HeldToken {
  token: string;
  expiresAt?: number;
}

const renewalMarginMs = minuteMs;
const revocationMs = 10 * secondMs;

/**
 * What the person's sign-ins to apps gave: kept, renewed in time, and revoked when the person takes one back. A refresh token
 * often works once, so nothing else renews one.
 */
export class AppGrants {
  readonly #held = new Map<string, HeldToken>();
  readonly #renewals = new SharedWork<string | undefined>();
  /** A renewal, a new sign-in and a removal of one app never overlap. */
  readonly #queues = new Map<string, SerialQueue>();

  constructor(private readonly context: SignInContext) {}

  get(appId: string): AppGrant | undefined {
    const grant = this.context.kv.get<AppGrant>(grantKey(appId));
    return typeof grant?.secretId === 'string' ? grant : undefined;
  }

  has(appId: string): boolean {
    const grant = this.get(appId);
    return grant !== undefined && (grant.refresh || !isPast(grant.expiresAt, this.context.clock.now()));
  }

  save(appId: string, appName: string, facts: GrantFacts, tokens: TokenAnswer): Promise<void> {
    return this.#alone(appId, async () => {
      const { accessToken, refreshToken, expiresAt, scopes = facts.scopes } = tokens;
      const label = `${firstChars(appName.trim(), 100) || 'App'} sign-in`;
      const earlier = this.get(appId);
      const secretId = await this.#saveToken({ ...facts, label }, refreshToken ?? accessToken, earlier?.secretId);
      const signedInAt = this.context.clock.now();
      const refresh = refreshToken !== undefined;
      const grant: AppGrant = { ...facts, scopes, secretId, refresh, label, signedInAt, expiresAt };
      this.context.kv.set(grantKey(appId), dropUndefined(grant));
      dropUnusedSecret(this.context, earlier?.clientSecretId);
      this.#hold(appId, { token: accessToken, expiresAt });
    });
  }

  /** Empty without a grant that covers the address. Throws `ReconnectNeeded` when the grant no longer holds. */
  async header(appId: string, url?: string): Promise<{ authorization?: string }> {
    const grant = this.get(appId);
    if (!grant || (url !== undefined && !covers(grant.resource, url))) return {};
    const token =
      this.#usable(appId, grant) ??
      (await this.#renewals.run(appId, () => this.#alone(appId, () => this.#renew(appId))));
    return token ? { authorization: `Bearer ${token}` } : {};
  }

  invalidate(appId: string): void {
    this.#held.delete(appId);
  }

  forget(appId: string): Promise<void> {
    this.invalidate(appId);
    return this.#alone(appId, async () => {
      const grant = this.get(appId);
      if (grant?.revocationEndpoint) await this.#revoke(grant, grant.revocationEndpoint).catch(() => {});
      this.#remove(appId, grant);
    });
  }

  #alone<Result>(appId: string, job: () => Promise<Result>): Promise<Result> {
    const queue = this.#queues.get(appId) ?? new SerialQueue();
    this.#queues.set(appId, queue);
    return queue.run(job);
  }

  /** An app may well show an agent the headers that it got. */
  #hold(appId: string, held: HeldToken): void {
    this.#held.set(appId, held);
    this.context.secrets.maskHeldToken(appId, held.token);
  }

  #usable(appId: string, { refresh }: AppGrant): string | undefined {
    const held = this.#held.get(appId);
    const soon = this.context.clock.now() + (refresh ? renewalMarginMs : 0);
    return held && !isPast(held.expiresAt, soon) ? held.token : undefined;
  }

  /** Nothing when the grant went away meanwhile. A sign-in that it waited for has given a token already. */
  async #renew(appId: string): Promise<string | undefined> {
    const grant = this.get(appId);
    if (!grant) return undefined;
    const usable = this.#usable(appId, grant);
    if (usable) return usable;
    // It stays: a clock that is ahead ends it only until it is put right.
    if (!grant.refresh && isPast(grant.expiresAt, this.context.clock.now())) throw new ReconnectNeeded();
    const token = await this.#readToken(grant).catch((error) => {
      if (!(error instanceof OstrelError)) throw error;
      // A vault that cannot be opened just now may open again; the token in it still holds.
      if (error.code === 'unavailable') throw new ReconnectNeeded();
      return this.#lose(appId, grant);
    });
    if (grant.refresh) return this.#refresh(appId, grant, token);
    this.#hold(appId, { token, expiresAt: grant.expiresAt });
    return token;
  }

  async #refresh(appId: string, grant: AppGrant, refreshToken: string): Promise<string> {
    const fields = { grant_type: 'refresh_token', refresh_token: refreshToken, resource: grant.resource };
    const tokens = await tokenRequest(this.context, grant, fields).catch((error) => {
      if (!(error instanceof HttpFailure)) throw error;
      const { status, code } = error;
      if (status !== 400 && status !== 401 && code !== 'invalid_grant') {
        throw new OstrelError('unavailable', `${signInServer} could not renew the sign-in (${error.message}).`);
      }
      if (isClientRefusal(code)) dropRegistration(this.context, grant.issuer, grant.clientId);
      return this.#lose(appId, grant);
    });
    const { accessToken, expiresAt, refreshToken: next = refreshToken, scopes = grant.scopes } = tokens;
    if (next !== refreshToken) await this.#saveToken(grant, next, grant.secretId);
    // The app may have another id by now, with which its grant has gone.
    if (this.get(appId)) this.context.kv.set(grantKey(appId), dropUndefined({ ...grant, scopes, expiresAt }));
    this.#hold(appId, { token: accessToken, expiresAt });
    return accessToken;
  }

  async #saveToken({ label, tokenEndpoint }: Pick<AppGrant, 'label' | 'tokenEndpoint'>, value: string, id?: string) {
    const source = new URL(tokenEndpoint).hostname;
    return (await this.context.secrets.save({ id, label, kind: 'token', value, source })).id;
  }

  #readToken({ secretId, tokenEndpoint }: AppGrant): Promise<string> {
    return this.context.secrets.use(secretId, 'system', new URL(tokenEndpoint).hostname);
  }

  async #revoke(grant: AppGrant, endpoint: string): Promise<void> {
    const token = await this.#readToken(grant);
    const { form, headers } = await clientProof(this.context, grant);
    const fields = { token, token_type_hint: grant.refresh ? 'refresh_token' : 'access_token', ...form };
    const request = { form: fields, headers, timeoutMs: revocationMs, fetch: this.context.fetch };
    await httpJson(endpoint, request, signInServer);
  }

  #lose(appId: string, grant: AppGrant): never {
    this.#remove(appId, grant);
    throw new ReconnectNeeded();
  }

  #remove(appId: string, grant: AppGrant | undefined): void {
    this.#held.delete(appId);
    this.context.kv.delete(grantKey(appId));
    if (!grant) return;
    attempt(() => this.context.secrets.remove(grant.secretId));
    dropUnusedSecret(this.context, grant.clientSecretId);
  }
}

function isPast(at: number | undefined, now: number): boolean {
  return at !== undefined && at <= now;
}

/** Whether a token for the resource may be sent to the address. */
function covers(resource: string, address: string): boolean {
  const url = tryParseUrl(address);
  if (!url) return false;
  url.hash = '';
  const home = lanOrigin(url);
  const [whole, part] = [resource, url.href].map((one) => parseSafeUrl(one, home ? { home } : 'this-pc'));
  return whole !== undefined && part !== undefined && isWithin(whole, part);
}

export function isWithin(whole: URL, part: URL): boolean {
  const folder = (url: URL) => `${url.pathname}/`;
  return whole.origin === part.origin && folder(part).startsWith(`${withoutEnd(folder(whole), /\//)}/`);
}
