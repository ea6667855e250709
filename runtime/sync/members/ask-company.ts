import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { AskedMethod } from '../../../common/methods/members-pc.ts';
import { waitReason } from '../../../common/org/line-waits.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { knows } from '../../devices/known-since.ts';
import type { Services } from '../../services.ts';
import { wordsForOlder } from './words-for-older.ts';

/**
 * From a member's own PC: has the company's do it, as if the member asked from a phone. It comes back with the records.
 * `pcId`: the PC of the company through which the record came. Any other will do while that is off.
 */
export async function askCompany(
  services: Pick<Services, 'devices' | 'pcs' | 'secrets' | 'tasks'>,
  pcId: string,
  method: AskedMethod,
  params: JsonObject,
): Promise<unknown> {
  const { devices, pcs, secrets } = services;
  const inReach = [pcId, ...pcs.ofCompany().map(({ id }) => id)];
  const asked = inReach.find((id) => devices.isOnline(id));
  if (!asked) {
    const text = `${waitReason('companyAway')}, so nothing was changed. Try again once it is on.`;
    throw new OstrelError('unavailable', text, { details: { reachable: false } });
  }
  const said = knows(pcs.store.get(asked), 'waitedPresses') ? params : wordsForOlder(services, method, params);
  try {
    return await devices.call(
      asked,
      method,
      maskStrings(said, (text) => secrets.redact(text)),
    );
  } catch (error) {
    if (!(error instanceof OstrelError) || !error.message.startsWith('Unknown peer method')) throw error;
    const text = "The company's PC runs an older Tamsel that cannot do this yet, so nothing was changed.";
    throw new OstrelError('unavailable', text, { details: { outdated: true } });
  }
}
