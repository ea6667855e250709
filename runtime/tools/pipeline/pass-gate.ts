import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';

interface Step {
  name: string;
  /** Without `device` and `waitFor`, which do not make it another step. */
  args: JsonObject;
  effect: Pick<ToolEffect, 'summary' | 'given'>;
}

/** Asks the gate for each need in turn. Throws the first refusal; gives what the gate has to add to the result. */
export async function passGate(
  { name, args, effect: { summary, given } }: Step,
  needs: Need[],
  context: ToolContext,
): Promise<string> {
  if (needs.length === 0) return '';
  const { services, agent, conversationId: chatId, taskId, runId, signal, split } = context;
  const step = { agentId: agent.id, agentName: agent.name, summary, chatId, taskId, runId, signal };
  // A part in a worktree means other places by the same relative paths.
  const fingerprint = stepFingerprint(split?.worktree ? `${name} in ${split.cwd}` : name, args);
  const answer = await services.security.gateAll(
    [...distinct(needs)].map((need) => ({
      ...step,
      ...need,
      given: presentTexts([need.given, given]).join('\n\n'),
      fingerprint: `${fingerprint}:${need.capability}`,
    })),
  );
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
  return answer.note ?? '';
}

/** Whether something would pass without asking anybody. */
export function verdictFor({ services, agent, runId }: ToolContext, need: Need) {
  return services.security.check({ agentId: agent.id, runId, ...need });
}

function distinct(needs: Need[]): Iterable<Need> {
  const keyOf = ({ capability, path, site, app, web }: Need) => [capability, path, site, app, web].join('\0');
  return new Map(needs.map((need) => [keyOf(need), need])).values();
}
