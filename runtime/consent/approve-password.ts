import { urlHost } from '../../common/web-hosts.ts';
import { passwordNeed } from '../security/gate/owners-turn.ts';
import { passGate } from '../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import type { CommitStep, StepReading } from './approve-step.ts';
import { entersText } from './step-kinds.ts';

/** Before a step puts a text into a page, in every mode. */
export async function approveText(
  context: ToolContext,
  step: CommitStep,
  { target, isRead }: Pick<StepReading, 'target' | 'isRead'>,
): Promise<void> {
  if (isRead || !entersText(step)) return;
  const { takesPassword, url = '' } = (await target()) ?? {};
  if (takesPassword) await approvePassword(context, urlHost(url));
}

/**
 * One that the agent writes itself may be known to whoever talked it into that. Throws the refusal. `where`: the site or the
 * program that gets it.
 */
export async function approvePassword(context: ToolContext, where: string): Promise<void> {
  const effect = { summary: `Enter a password on ${where} that is not from Secrets` };
  await passGate({ name: 'password', args: { where }, effect }, [passwordNeed(where)], context);
}
