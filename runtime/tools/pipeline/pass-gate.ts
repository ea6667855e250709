import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import type { GateRequest, GateResult } from '../../security/gate/gate-request.ts';
import { Yes } from '../../security/gate/yes.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';

export type Passed = Omit<Extract<GateResult, { ok: true }>, 'ok'>;

interface Step extends Pick<GateRequest, 'series' | 'runs' | 'cwd'> {
  name: string;
  /** Without `device` and `waitFor`, which do not make it another step. */
  args: JsonObject;
  /** What the person reads of it. The rest tells what it needs, or is for the journal. */
  effect: Omit<ToolEffect, 'phoneApp' | 'writesTo' | 'asks' | 'resource' | 'reversible' | 'external' | 'paid'>;
}

/** Asks the gate for all needs of a step. Throws the refusal; gives what the gate has to add to the result. */
export async function passGate(
  { name, args, series, runs, cwd, effect: { summary, given, pictures, wish, names, ...unshown } }: Step,
  needs: Need[],
  context: ToolContext,
): Promise<Passed> {
  unshown satisfies NothingElse;
  if (needs.length === 0) return { yes: Yes.to(context.agent.id) };
  const { services, agent, conversationId: chatId, taskId, runId, signal, split, said: saidThere } = context;
  const from = { agentId: agent.id, agentName: agent.name, chatId, taskId, runId, signal };
  const handles = secretHandleIds(JSON.stringify(args));
  const secrets = handles.length > 0 && { secrets: handles };
  const step = { ...from, summary, given, pictures, wish, series, cwd, saidThere, names: { ...names, ...secrets } };
  // A part in a worktree means other places by the same relative paths.
  const here = split?.worktree ? `${name} in ${split.cwd}` : name;
  // An answer that comes late is for the files, the readers and the screen as they were, too.
  const { files, lost, thread, shows, hearers } = names ?? {};
  const asTheyWere = {
    ...(files && { files }),
    ...(lost?.length && { lost }),
    ...(thread && { thread }),
    ...(pictures && { pictures }),
    ...(shows && { shows }),
    ...(hearers?.length && { hearers }),
  };
  const fingerprint = stepFingerprint(here, Object.keys(asTheyWere).length > 0 ? { args, ...asTheyWere } : args);
  const answer = await services.security.gateAll(
    [...distinct(needs)].map((need) => ({
      ...step,
      ...need,
      ...(need.capability === 'commands' && { runs }),
      // The same keys do something else in another program.
      fingerprint: [`${fingerprint}:${need.capability}`, need.app, need.window?.hwnd].filter(Boolean).join(' '),
    })),
  );
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
  return answer;
}

/** Whether something would pass without asking anybody. */
export function verdictFor({ services, agent, runId }: ToolContext, need: Need) {
  return services.security.check({ agentId: agent.id, runId, ...need });
}

function distinct(needs: Need[]): Iterable<Need> {
  const keyOf = ({ about: _, ...need }: Need) => JSON.stringify(Object.entries(need).sort());
  return new Map(needs.map((need) => [keyOf(need), need])).values();
}
