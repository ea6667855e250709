import type { ChatSettings } from '../../../../../../common/records/conversation.ts';

export function chatModelOf({ modelHints, models }: ChatSettings, agentId: string): string | undefined {
  const chosen = modelHints?.[agentId] ?? models?.[agentId];
  return chosen === 'auto' ? undefined : chosen;
}
