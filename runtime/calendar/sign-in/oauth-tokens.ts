import type { Clock } from '../../../common/time/clock.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { OAuthClient, OAuthPreset } from './presets.ts';

export interface OAuthTokensOptions {
  clock: Clock;
  secrets: SecretVault;
  preset: OAuthPreset;
  /** The client that a connected calendar was signed in with. */
  client(sourceId: string): OAuthClient | Promise<OAuthClient>;
}

/** The access tokens of one provider's connected calendars, held in memory and renewed as they run out. */
export class OAuthTokens {
  constructor(readonly options: OAuthTokensOptions) {}

  /** With `force`, a new one: the service refused the one that was held. Throws `ReconnectNeeded`. */
  access(_sourceId: string, _secretId: string, _force = false): Promise<string> {
    refuseNotBuilt('OAuthTokens');
  }

  hold(_sourceId: string, _token: string, _expiresAt: number): void {
    refuseNotBuilt('OAuthTokens');
  }

  forget(_sourceId: string): void {
    refuseNotBuilt('OAuthTokens');
  }

  /** Nothing when the vault does not give it. */
  refreshToken(_secretId: string): Promise<string | undefined> {
    refuseNotBuilt('OAuthTokens');
  }
}
