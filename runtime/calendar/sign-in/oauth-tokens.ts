import { SharedWork } from '../../../common/shared-work.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import { signInExpired } from '../texts.ts';
import type { OAuthClient } from './client-choice.ts';
import { type OAuthPreset, tokenHost } from './presets.ts';
import { refreshAccess, saveRefreshToken } from './token-calls.ts';

interface OAuthTokensOptions {
  clock: Clock;
  secrets: SecretVault;
  preset: OAuthPreset;
  /** The client that a connected calendar was signed in with. */
  client(sourceId: string): OAuthClient | Promise<OAuthClient>;
}

const marginMs = minuteMs;

/** The access tokens of one provider's connected calendars, held in memory and renewed as they run out. */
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

  /** Nothing when the vault does not give it. */
  refreshToken(secretId: string): Promise<string | undefined> {
    return this.options.secrets.use(secretId, 'system', tokenHost(this.options.preset)).catch(() => undefined);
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
