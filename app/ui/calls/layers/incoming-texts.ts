import type { ListedCall } from '../../../../common/records/call.ts';

export function incomingTexts({ agentName = 'An agent', why, also = [], say, alert }: Partial<ListedCall>) {
  return {
    title: `${agentName} calls`,
    reason: why,
    others: also.length > 0 ? `With: ${also.join(', ')}` : undefined,
    opening: say && `${agentName} will start with: “${say}”`,
    quiet: alert === 'display' ? 'Display only – no sound' : undefined,
  };
}
