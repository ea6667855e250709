import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { AskedMethod } from '../../../common/methods/members-pc.ts';
import { taskPatchField } from '../../../common/methods/task-fields.ts';
import { storeSteps, withTick } from '../../../common/tasks/steps.ts';
import type { Services } from '../../services.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';

/** The same call for a PC of the company that refuses what it does not know: as far as this PC can tell, it is checked here. */
export function wordsForOlder({ tasks }: Pick<Services, 'tasks'>, method: AskedMethod, params: JsonObject): JsonObject {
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
