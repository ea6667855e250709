import { attempt } from '../../../common/attempt.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { googleSignIn, tokenHost } from './presets.ts';

/** The app that a calendar service sees. Google gives each a secret. */
export interface OAuthClient {
  clientId: string;
  clientSecret?: string;
}

/** Which app the person's sign-ins go through: their own, one from the environment, or the maker's. */
export interface ClientChoice {
  clientId(): string | undefined;
  /** With its secret. Throws when there is none. */
  client(clientId?: string): Promise<OAuthClient>;
  isBuiltIn(clientId: string): boolean;
  /** What the person can do without any app. */
  connectHint: string;
}

type Around = Pick<Services, 'settings' | 'secrets' | 'outside'>;

const googleHint =
  "Google sign-in has no app here (this build has none built in and none of the person's own is set), so a Google calendar connects through its secret address in iCal format (Google Calendar › Settings › the calendar › Integrate calendar), added as a calendar by link (ICS).";
const microsoftHint =
  "Microsoft sign-in has no app here (this build has none built in and none of the person's own is set), so an Outlook calendar connects through its published ICS address (Outlook on the web › Settings › Calendar › Shared calendars › Publish a calendar), added as a calendar by link (ICS).";

export function googleClients({ settings, secrets, outside }: Around): ClientChoice {
  const { env, addresses } = outside;
  const builtIn = builtInClients(env).google;
  const own = () => attempt(() => settings.get().calendar) ?? {};
  const clientId = () => firstOf(own().googleClientId, env.OSTREL_GOOGLE_CLIENT_ID, builtIn?.clientId);
  const isBuiltIn = (id: string) => id === builtIn?.clientId;

  async function secretOf(id: string): Promise<string | undefined> {
    const { googleClientId, googleSecretId } = own();
    const isOwn = trimmed(googleClientId) ? trimmed(googleClientId) === id : !isBuiltIn(id);
    if (isOwn && googleSecretId) {
      const host = tokenHost(googleSignIn(addresses));
      const secret = await secrets.useIfThere(googleSecretId, host);
      if (secret) return secret;
    }
    if (isBuiltIn(id)) return builtIn?.clientSecret;
    const fromEnv = trimmed(env.OSTREL_GOOGLE_CLIENT_ID);
    return !fromEnv || fromEnv === id ? firstOf(env.OSTREL_GOOGLE_CLIENT_SECRET) : undefined;
  }

  return {
    clientId,
    isBuiltIn,
    connectHint: googleHint,
    async client(id = clientId()) {
      if (!id) throwUnavailable('Google Calendar needs a client ID first.');
      return { clientId: id, clientSecret: await secretOf(id) };
    },
  };
}

export function microsoftClients({ settings, outside: { env } }: Around): ClientChoice {
  const builtIn = builtInClients(env).microsoft;
  const own = () => attempt(() => settings.get().calendar?.microsoftClientId);
  const clientId = () => firstOf(own(), env.OSTREL_MICROSOFT_CLIENT_ID, builtIn?.clientId);
  return {
    clientId,
    isBuiltIn: (id) => id === builtIn?.clientId,
    connectHint: microsoftHint,
    client: async (id = clientId()) => (id ? { clientId: id } : throwUnavailable(microsoftHint)),
  };
}

/** The maker's own apps, which a build carries in its environment. */
function builtInClients(env: Environment): { google?: OAuthClient; microsoft?: OAuthClient } {
  if (trimmed(env.OSTREL_OAUTH_BUILT_IN).toLowerCase() === 'off') return {};
  const [clientId, clientSecret] = [env.TAMSEL_GOOGLE_APP_ID, env.TAMSEL_GOOGLE_APP_SECRET].map(trimmed);
  const microsoft = trimmed(env.TAMSEL_MICROSOFT_APP_ID);
  return {
    google: clientId && clientSecret ? { clientId, clientSecret } : undefined,
    microsoft: microsoft ? { clientId: microsoft } : undefined,
  };
}

function firstOf(...texts: (string | undefined)[]): string | undefined {
  return texts.map(trimmed).find(Boolean);
}
