import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { AskedMethod } from '../../../common/methods/changing-methods.ts';
import { taskPatchField } from '../../../common/methods/task-fields.ts';
import { waitReason } from '../../../common/org/line-waits.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { storeSteps, withTick } from '../../../common/tasks/steps.ts';
import { knows } from '../../devices/known-since.ts';
import { isUnknownPeerMethod } from '../../devices/link/unknown-peer-method.ts';
import type { Services } from '../../services.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';

/**
 * From a member's own PC: has the company's do it, as if the member asked from a phone. It comes back with the records.
 * `pcId`: the PC of the company through which the record came. Any other will do while that is off.
 */
export async function askCompany(
  services: Pick<Services, 'devices' | 'pcs' | 'secrets' | 'tasks'>,
  pcId: string,
  method: AskedMethod,
  params: JsonObject,
): Promise<PeerAnswer> {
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
    if (!isUnknownPeerMethod(error)) throw error;
    const text = "The company's PC runs an older Tamsel that cannot do this yet, so nothing was changed.";
    throw new OstrelError('unavailable', text, { details: { outdated: true } });
  }
}

/** The same call for a PC of the company that refuses what it does not know: as far as this PC can tell, it is checked here. */
function wordsForOlder({ tasks }: Pick<Services, 'tasks'>, method: AskedMethod, params: JsonObject): JsonObject {
  const { movedAt, waitedMs: _, ...known } = params;
  const task = tasks.repo.get(asText(params.id));
  if (!task) return known;
  if (method === 'tasks.finish') checkMoved(task, params.status === 'dropped' ? 'dropped' : 'done', asNumber(movedAt));
  if (method !== 'tasks.update') return known;
  const { tick } = taskPatchField.read(params, 'patch');
  if (!tick) return known;
  const ledger = structuredClone(task.ledger);
  storeSteps(ledger, withTick(ledger, tick));
  const { tick: _tick, ...patch } = asObject(params.patch);
  return { ...known, patch: { ...patch, plan: ledger.plan } };
}
