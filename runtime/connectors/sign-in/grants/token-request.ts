import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { HttpFailure, httpJson } from '../../../net/outgoing/http-json.ts';
import type { SignInContext } from '../sign-in-context.ts';
import type { ClientIdentity } from './registrations.ts';

/** In failures. */
export const signInServer = "The app's sign-in server";

const maxTokenChars = 16_384;
const maxScopes = 100;

export interface TokenAnswer {
  accessToken: string;
  expiresAt?: number;
  refreshToken?: string;
  /** Absent when the server granted what was asked for. */
  scopes?: string[];
}

type Form = Record<string, string | undefined>;

/** Throws `HttpFailure` when the server refuses. */
export async function tokenRequest(context: SignInContext, client: ClientIdentity, fields: Form): Promise<TokenAnswer> {
  const { form, headers } = await clientProof(context, client);
  const now = context.clock.now();
  const request = { form: { ...fields, ...form }, headers, fetch: context.fetch };
  return readTokenAnswer(await httpJson(client.tokenEndpoint, request, signInServer), now);
}

/** What shows the server which client asks. */
export async function clientProof(
  { secrets }: SignInContext,
  { clientId, authMethod, clientSecretId, tokenEndpoint }: ClientIdentity,
): Promise<{ form: Form; headers?: Record<string, string> }> {
  if (authMethod === 'none' || !clientSecretId) return { form: { client_id: clientId } };
  const secret = await secrets.useIfThere(clientSecretId, new URL(tokenEndpoint).hostname);
  if (secret === undefined) throw new HttpFailure(401, 'invalid_client');
  if (authMethod === 'client_secret_post') return { form: { client_id: clientId, client_secret: secret } };
  const pair = [clientId, secret].map(encodeURIComponent).join(':');
  return { form: {}, headers: { authorization: `Basic ${Buffer.from(pair).toString('base64')}` } };
}

function readTokenAnswer(given: unknown, now: number): TokenAnswer {
  const answer = asObject(given);
  const { access_token: accessToken, token_type: type } = answer;
  if (typeof accessToken !== 'string' || !accessToken || accessToken.length > maxTokenChars) {
    throw new OstrelError('unavailable', `${signInServer} sent no usable access token.`);
  }
  if (typeof type === 'string' && type.toLowerCase() !== 'bearer') {
    throw new OstrelError('unavailable', `${signInServer} issued a token type Tamsel cannot use.`);
  }
  const refreshToken = asText(answer.refresh_token) || undefined;
  const toldMs = Number(answer.expires_in) * secondMs;
  const lifeMs = Number.isFinite(toldMs) && toldMs > 0 ? toldMs : refreshToken && hourMs;
  const scopes = wordsOf(answer.scope).slice(0, maxScopes);
  return {
    accessToken,
    refreshToken,
    expiresAt: lifeMs ? now + lifeMs : undefined,
    scopes: scopes.length > 0 ? scopes : undefined,
  };
}

export function wordsOf(value: unknown): string[] {
  return asText(value).split(/\s+/).filter(Boolean);
}
