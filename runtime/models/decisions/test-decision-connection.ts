import { errorText } from '../../../common/errors.ts';
import { isPaidUseOffError, paidUseReason } from '../../../common/models/accounts/paid-use.ts';
import type { Account, AccountTestResult } from '../../../common/records/account.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { timeLimit } from '../../../common/time/time-limit.ts';
import type { Services } from '../../services.ts';
import { maskKeys } from '../accounts/keys/mask-keys.ts';
import { firstListedModel, namedDecisionModel } from '../uses/decision-route.ts';
import { decisionHttpCall } from './decision-client.ts';

const question = { type: 'predicate', purpose: 'other', question: 'Is one plus one two?' } as const;

/** The account test of a decision connection: one yes-or-no question. */
export async function testDecisionConnection(
  services: Pick<Services, 'clock' | 'outside' | 'settings' | 'secrets' | 'accounts'>,
  account: Account,
): Promise<AccountTestResult> {
  const { settings, clock } = services;
  const { id, label } = account;
  const failed = (message: string) => ({ ok: false, reason: 'error', message }) as const;
  const message = `Paid use is off (paid_fallback_off): a question to ${label} costs money, so none was asked.`;
  const refused = { ok: false, reason: 'paid', message } as const;
  const startedAt = clock.now();
  if (paidUseReason(settings, account, undefined, { now: startedAt })) return refused;
  const model = namedDecisionModel(settings.get(), id) ?? firstListedModel(settings.get(), id);
  if (!model) {
    return failed(
      `${label} has no model yet: list one under its models in settings.json, or name it in routing.decision.`,
    );
  }
  try {
    const { value } = await decisionHttpCall(services, account, model, question, timeLimit(8 * secondMs));
    if (typeof value !== 'boolean')
      return failed(`${label} answered, but not with what the decision protocol describes.`);
    return { ok: true, ms: clock.now() - startedAt, model: `${id}:${model}` };
  } catch (error) {
    if (isPaidUseOffError(error)) return refused;
    return failed(cutText(maskKeys(services, errorText(error)), 200) || `${label} did not answer.`);
  }
}
