import type { ErrorData } from '../../../common/errors.ts';
import { brief } from '../../../common/text/cut-text.ts';

/** Whether a provider's words report a problem with payment or credit. */
export function isBillingText(text: string): boolean {
  return /credit balance is too low|insufficient[_ ](?:quota|credits?|funds)|payment (?:required|failed|method)|billing[_ ](?:error|issue|problem)|past due/i.test(
    text,
  );
}

/** The account is switched off for it, and the person reads what the provider `said`. */
export function billingError(provider: string, said: string): ErrorData {
  const details = { billing: true, said: brief(said, 300) };
  return { code: 'unavailable', message: `${provider} refused this account for a payment problem.`, details };
}
