import type { ChatSettings } from '../../../../../../common/records/conversation.ts';
import { modelList } from '../../../../data/models.ts';

export function chatModelOf({ modelHints, models }: ChatSettings, agentId: string): string | undefined {
  const chosen = modelHints?.[agentId] ?? models?.[agentId];
  return chosen === 'auto' ? undefined : chosen;
}

export function modelName(modelId: string): string {
  return modelList.value.find(({ id }) => id === modelId)?.name ?? modelId;
}
