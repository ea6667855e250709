import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { httpJson, oauthErrorCode } from '../../net/outgoing/http-json.ts';
import type { Outside } from '../../outside/outside.ts';

export const githubScopes = 'repo workflow read:org';

const leastIntervalS = 5;
const usualLifeS = 900;
const refused = 'GitHub refused this sign-in. Please tell the Tamsel makers (feedback).';

export const codeExpiredText = 'The code expired. Start the sign-in again.';

const errorTexts = new Map([
  ['expired_token', codeExpiredText],
  ['access_denied', 'The sign-in was cancelled on GitHub.'],
  ['device_flow_disabled', refused],
  ['incorrect_client_credentials', refused],
]);

export interface DeviceFlow {
  userCode: string;
  verificationUri: string;
  deviceCode: string;
  /** Seconds between two polls. */
  interval: number;
  expiresAt: number;
}

export async function requestDeviceCode(outside: Outside, now: number): Promise<DeviceFlow> {
  const answer = await post(outside, '/login/device/code', { scope: githubScopes });
  const { device_code: deviceCode, user_code: userCode, verification_uri: verificationUri } = answer;
  const isCode = typeof userCode === 'string' && /^[A-Z\d-]{4,20}$/.test(userCode);
  const isGitHubs =
    typeof verificationUri === 'string' && verificationUri.startsWith(`${outside.addresses.githubWeb}/`);
  if (typeof deviceCode !== 'string' || !isCode || !isGitHubs) {
    throw new OstrelError('unavailable', textOf(answer) ?? 'GitHub sent no sign-in code. Try again in a minute.');
  }
  const interval = Math.max(leastIntervalS, seconds(answer.interval));
  return {
    userCode,
    verificationUri,
    deviceCode,
    interval,
    expiresAt: now + (seconds(answer.expires_in) || usualLifeS) * secondMs,
  };
}

export const noAppText =
  'Signing in to GitHub isn\'t set up here. "Add by address" connects https://api.githubcopilot.com/mcp/ with a token.';

/** Gives the token, the interval to the next poll, or the text that ends the flow. */
export async function pollForToken(
  outside: Outside,
  flow: DeviceFlow,
): Promise<{ token: string } | { interval: number } | { error: string }> {
  const grant = { device_code: flow.deviceCode, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' };
  const answer = await post(outside, '/login/oauth/access_token', grant);
  if (typeof answer.access_token === 'string' && answer.access_token) return { token: answer.access_token };
  if (answer.error === 'authorization_pending') return { interval: flow.interval };
  if (answer.error === 'slow_down') return { interval: Math.max(flow.interval + 5, seconds(answer.interval)) };
  return { error: textOf(answer) ?? 'The GitHub sign-in did not finish. Start it again.' };
}

export async function loginOf({ addresses }: Outside, token: string): Promise<string> {
  const { login } = asObject(
    await httpJson(`${addresses.githubApi}/user`, { headers: githubApiHeaders(token) }, 'GitHub'),
  );
  if (typeof login === 'string' && /^[a-z\d-]{1,39}$/i.test(login)) return login;
  throw new Error('GitHub named no account for the token');
}

export function githubApiHeaders(token: string): Record<string, string> {
  return {
    accept: 'application/vnd.github+json',
    authorization: `Bearer ${token}`,
    'x-github-api-version': '2022-11-28',
    'user-agent': 'Tamsel',
  };
}

export function githubClientId(env: Outside['env']): string | undefined {
  return env.TAMSEL_GITHUB_CLIENT_ID;
}

async function post({ env, addresses }: Outside, path: string, form: Record<string, string>): Promise<JsonObject> {
  const clientId = githubClientId(env);
  if (!clientId) throw new OstrelError('unavailable', noAppText);
  return asObject(await httpJson(addresses.githubWeb + path, { form: { client_id: clientId, ...form } }, 'GitHub'));
}

function textOf(answer: JsonObject): string | undefined {
  return errorTexts.get(oauthErrorCode(answer) ?? '');
}

/** 0 for what is no number of seconds that a sign-in could take. */
function seconds(value: unknown): number {
  return typeof value === 'number' && value > 0 && value <= 86_400 ? value : 0;
}
