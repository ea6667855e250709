import type { Agent } from '../../../../common/records/agent.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { setNextRoute, takeNextRoute, wishesFor } from '../../../models/next-model.ts';
import { ownPolicy } from '../../../models/routing/policy/effective-policy.ts';
import type { Services } from '../../../services.ts';
import { subconsciousId } from '../author.ts';
import type { ProposedEffort } from '../mind/look-request.ts';

/** Whether the agent, its task or its settings fix the effort. A proposal that no turn took is withdrawn first. */
export function effortHeld(services: Services, agent: Agent, taskId?: string): boolean {
  const stale = wishesFor(services, agent.id);
  if (stale?.by === subconsciousId && stale.stepAt !== undefined) takeNextRoute(services.kv, agent.id, stale.stepAt);
  const { stepAt, effort } = wishesFor(services, agent.id, taskId) ?? {};
  return stepAt !== undefined || effort !== undefined || ownPolicy(agent).effort !== undefined;
}

export function keepSubconsciousEffort(
  { kv, clock, secrets }: Services,
  agentId: string,
  { effort, why }: ProposedEffort,
) {
  const reason = cutText(oneLine(secrets.redact(why)), 200) || undefined;
  setNextRoute(kv, agentId, { effort, reason, by: subconsciousId, at: clock.now() });
}
