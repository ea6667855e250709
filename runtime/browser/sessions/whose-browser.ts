// A turn for others than the owner works in a browser apart: nothing is open or signed in there but what turns for the same
// people opened.
import { colleagueThread } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { BrowserUse } from '../reading/page-state.ts';

declare const made: unique symbol;

/**
 * What an agent's work reaches a browser by, made here alone. The agent's own goes by the agent's id, under which people
 * watch it and take it over; one apart is never shown, handed over or carried to other PCs.
 */
export type BrowserId = string & { readonly [made]: true };

export function browserOfTurn(
  services: Pick<Services, 'runs'>,
  { agent, runId }: { agent: { id: string }; runId: string },
): BrowserId {
  const people = colleaguesBehind(services, runId);
  return (people.length > 0 ? `${agent.id} ${colleagueThread(people)}` : agent.id) as BrowserId;
}

export function useOf({ conversationId, taskId, runId, split }: ToolContext): BrowserUse {
  return { conversationId, taskId, runId, part: split?.splitId };
}

export function isApart(browserId: string): boolean {
  return browserId.includes(' ');
}

export function agentOfBrowser(browserId: string): string {
  return browserId.replace(/ .*/s, '');
}
