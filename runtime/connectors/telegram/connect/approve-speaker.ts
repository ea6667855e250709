import { OstrelError } from '../../../../common/errors.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';

/** Asks, in every mode, before a Telegram account speaks as the person. Throws the refusal. */
export async function approveSpeaker(
  { services, agent, conversationId: chatId, taskId, runId, signal }: ToolContext,
  { userId, name, mirrored }: { userId: string; name?: string; mirrored: string },
): Promise<void> {
  const account = name ? `${name} (number ${userId})` : `number ${userId}, which has not written to the bot yet`;
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability: 'accounts',
    eachTime: true,
    summary: `The Telegram account ${account} will speak as you`,
    given: `Whatever it writes to the bot stands in the chat "${mirrored}" as your own words, and agents follow it.`,
    fingerprint: stepFingerprint('telegram.connect', { userId, mirrored }),
    chatId,
    taskId,
    runId,
    signal,
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}
