// What a person does about the models of an agent has its effect on the PC where the agent works.
import { throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { setNextRoute } from '../../models/next-model.ts';
import type { Services } from '../../services.ts';
import { letOtherModel } from '../../turns/route/other-model.ts';

export type ModelStep =
  | { step: 'let-other'; conversationId?: string }
  | { step: 'go-over'; modelId: string }
  | { step: 'try-account'; accountId: string };

const timeoutMs = 15 * secondMs;

export async function changeModels(services: Services, agentId: string, step: ModelStep): Promise<void> {
  const pc = services.pcs.agentElsewhere(agentId);
  if (pc && services.pcs.isOwnPc(pc)) {
    await services.devices.call(pc, 'agents.models', { agentId, ...step }, { timeoutMs });
  } else takeModelStep(services, { agentId, ...step });
}

/** For what only helps another step along. */
export async function changeModelsIfInReach(services: Services, agentId: string, step: ModelStep): Promise<void> {
  const pc = services.pcs.agentElsewhere(agentId);
  if (pc && !services.devices.isOnline(pc)) return;
  const failure = "the agent's PC was not told of its models";
  await guardedAsync(services.log, failure, () => changeModels(services, agentId, step), { agentId });
}

/** The person has a turn tried again: what its account rests for may be over. */
export async function tryAccountOfTurn(services: Services, agentId: string, runId: string): Promise<void> {
  const accountId = services.runs.get(runId)?.accountId;
  if (accountId) await changeModelsIfInReach(services, agentId, { step: 'try-account', accountId });
}

/** The peer method "agents.models". */
export function takeModelStep(services: Services, given: unknown): { ok: true } {
  const { kv, clock, agents, accounts, catalog } = services;
  const { step, ...params } = asObject(given);
  const { id: agentId } = agents.require(asText(params.agentId));
  const [conversationId, modelId, accountId] = [params.conversationId, params.modelId, params.accountId].map(asText);
  if (step === 'let-other') letOtherModel(services, agentId, conversationId || undefined);
  else if (step === 'go-over' && modelId) setNextRoute(kv, agentId, { modelId, now: true, at: clock.now() });
  else if (step === 'try-account' && accountId) {
    accounts.tryAgain(accountId);
    catalog.askAgain(accountId);
  } else throwBadRequest('Unknown step.');
  return { ok: true };
}
