import { calendarKinds } from '../../../common/connectors/calendar-kinds.ts';
import { OstrelError } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { ConsentAnswer } from '../../net/incoming/loopback-listener.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import { signInExpired } from '../texts.ts';
import type { OAuthClient } from './client-choice.ts';
import { jsonRequest } from './json-request.ts';
import { type OAuthPreset, tokenHost } from './presets.ts';

const leastLifeSeconds = 60;
const usualLifeSeconds = 3600;

interface OAuthTokensOptions {
  clock: Clock;
  secrets: SecretVault;
  preset: OAuthPreset;
  /** The client that a connected calendar was signed in with. */
  client(sourceId: string): OAuthClient | Promise<OAuthClient>;
}

const marginMs = minuteMs;

/** The access tokens of one provider's connected calendars, held in memory and renewed as they run out, here alone. */
export class OAuthTokens {
  readonly #held = new Map<string, { token: string; expiresAt: number }>();
  readonly #renewals = new SharedWork<string>();
  /** Counts the sign-ins and removals of a calendar: a renewal that one of them overtook stores nothing. */
  readonly #changes = new Map<string, number>();

  constructor(private readonly options: OAuthTokensOptions) {}

  /** With `force`, a new one: the service refused the one that was held. Throws `ReconnectNeeded`. */
  async access(sourceId: string, secretId: string, force = false): Promise<string> {
    const held = this.#held.get(sourceId);
    if (!force && held && held.expiresAt - this.options.clock.now() > marginMs) return held.token;
    return this.#renewals.run(sourceId, () => this.#renew(sourceId, secretId));
  }

  hold(sourceId: string, token: string, expiresAt: number): void {
    this.#changed(sourceId);
    this.#held.set(sourceId, { token, expiresAt });
  }

  forget(sourceId: string): void {
    this.#changed(sourceId);
    this.#held.delete(sourceId);
  }

  /** Nothing when it is gone or cannot be read on this PC. */
  refreshToken(secretId: string): Promise<string | undefined> {
    return this.options.secrets.useIfThere(secretId, tokenHost(this.options.preset));
  }

  async #renew(sourceId: string, secretId: string): Promise<string> {
    const { clock, secrets, preset, client } = this.options;
    const change = this.#changes.get(sourceId);
    const refreshToken = await this.refreshToken(secretId);
    if (!refreshToken) throw signInExpired(preset.kind);
    const renewed = await refreshAccess(preset, await client(sourceId), refreshToken, clock.now());
    if (this.#changes.get(sourceId) !== change) return renewed.accessToken;
    this.#held.set(sourceId, { token: renewed.accessToken, expiresAt: renewed.expiresAt });
    if (renewed.refreshToken && renewed.refreshToken !== refreshToken) {
      await saveRefreshToken(secrets, preset, renewed.refreshToken, secretId);
    }
    return renewed.accessToken;
  }

  #changed(sourceId: string): void {
    this.#changes.set(sourceId, (this.#changes.get(sourceId) ?? 0) + 1);
  }
}

interface AccessToken {
  accessToken: string;
  expiresAt: number;
  /** Only when the service gave a new one. */
  refreshToken?: string;
}

export async function exchangeCode(
  preset: OAuthPreset,
  client: OAuthClient,
  { code, redirectUri, verifier }: ConsentAnswer,
  now: number,
): Promise<Required<AccessToken> & { granted: string[] }> {
  const fields = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier };
  const answer = await callForToken(preset, client, fields);
  const { accessToken, expiresAt, refreshToken } = readToken(answer, now);
  if (!accessToken || !refreshToken) {
    throw new OstrelError(
      'unavailable',
      `${calendarKinds[preset.kind].account} did not grant offline access. Try again.`,
    );
  }
  return { accessToken, expiresAt, refreshToken, granted: asText(answer.scope).split(/\s+/).filter(Boolean) };
}

async function refreshAccess(
  preset: OAuthPreset,
  client: OAuthClient,
  refreshToken: string,
  now: number,
): Promise<AccessToken> {
  const fields = { grant_type: 'refresh_token', refresh_token: refreshToken };
  const token = readToken(await callForToken(preset, client, fields), now);
  if (!token.accessToken)
    throw new OstrelError('unavailable', `${calendarKinds[preset.kind].account} did not renew the sign-in.`);
  return token;
}

/** The person's wish counts, whether or not the service hears of it. */
export async function revokeToken({ revokeUrl, kind }: OAuthPreset, token: string): Promise<void> {
  if (revokeUrl) await jsonRequest(revokeUrl, { form: { token }, timeoutMs: 10 * secondMs }, kind).catch(() => {});
}

/** Over the secret of that id when there is one. Gives its id. */
export async function saveRefreshToken(
  secrets: SecretVault,
  preset: OAuthPreset,
  token: string,
  secretId?: string,
): Promise<string> {
  const source = tokenHost(preset);
  const label = `${calendarKinds[preset.kind].name} sign-in`;
  return (await secrets.save({ id: secretId, label, kind: 'token', value: token, source, createdBy: systemId })).id;
}

async function callForToken(
  { kind, tokenUrl, scopes, scopeInTokenCalls }: OAuthPreset,
  { clientId, clientSecret }: OAuthClient,
  fields: Record<string, string>,
): Promise<JsonObject> {
  const { account } = calendarKinds[kind];
  const scope = scopeInTokenCalls ? scopes.join(' ') : undefined;
  const form = { ...fields, client_id: clientId, client_secret: clientSecret, scope };
  try {
    return asObject(await jsonRequest(tokenUrl, { form }, `${account} sign-in`));
  } catch (error) {
    if (!(error instanceof HttpFailure)) throw error;
    if (error.code === 'invalid_grant') throw signInExpired(kind);
    if (error.code === 'invalid_client' || error.code === 'unauthorized_client') {
      throw new OstrelError('bad_request', `${account} refused the client ID or client secret.`);
    }
    throw new OstrelError('unavailable', `${account} sign-in failed (HTTP ${error.status}).`);
  }
}

function readToken(answer: JsonObject, now: number): AccessToken {
  const seconds = Number(answer.expires_in ?? usualLifeSeconds) || usualLifeSeconds;
  return {
    accessToken: asText(answer.access_token),
    expiresAt: now + Math.max(leastLifeSeconds, seconds) * secondMs,
    refreshToken: asText(answer.refresh_token) || undefined,
  };
}
