import { OstrelError } from '../../../common/errors.ts';
import type { ConsentAnswer } from '../../net/incoming/loopback-listener.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import type { GrantFacts } from './grants/records.ts';
import { dropRegistration, isClientRefusal } from './grants/registrations.ts';
import { type TokenAnswer, tokenRequest } from './grants/token-request.ts';
import type { SignInContext } from './sign-in-context.ts';

export async function exchangeCode(
  context: SignInContext,
  grant: GrantFacts,
  { code, verifier, redirectUri }: ConsentAnswer,
): Promise<TokenAnswer> {
  const fields = { code, code_verifier: verifier, redirect_uri: redirectUri, resource: grant.resource };
  try {
    return await tokenRequest(context, grant, { grant_type: 'authorization_code', ...fields });
  } catch (error) {
    if (!(error instanceof HttpFailure)) throw error;
    if (isClientRefusal(error.code)) dropRegistration(context, grant.issuer, grant.clientId);
    throw new OstrelError('unavailable', `The sign-in could not be finished (${error.message}). Try again.`);
  }
}
