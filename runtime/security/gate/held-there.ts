import { asObject } from '../../../common/json.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { HeldThere } from '../security-verdict.ts';

/** What a step may turn out to be only while it runs: the gate where it began cannot ask about it beforehand. */
const foundOnPages = ['message', 'publish', 'money'] as const;

/** For the gate of another PC or company, where the agent's step will run: what this one holds back. */
export function heldHere({ services, agent, runId }: Pick<ToolContext, 'services' | 'agent' | 'runId'>): HeldThere {
  const levelOf = (capability: (typeof foundOnPages)[number]) =>
    services.security.check({ agentId: agent.id, runId, capability });
  return Object.fromEntries(foundOnPages.map((capability) => [capability, levelOf(capability)]));
}

/** It can only hold back more, so anybody may say it. */
export function readHeld(given: unknown): HeldThere {
  const levels = foundOnPages.map((capability) => [capability, asObject(given)[capability]]);
  return Object.fromEntries(levels.filter(([, level]) => level === 'ask' || level === 'closed'));
}
