import { is } from '../../../common/fields/is.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolNeeds } from '../../tools/tool-definition.ts';
import type { BrowserUse } from '../reading/page-state.ts';

export const tabField = { tab: is.text(84).maybe().about('Default the current tab.') };
export const limitField = { limit: is.integer(1, 200).maybe() };

/** Every tool that works in an agent's browser: on the PC where that is. */
export const ofBrowser = { remote: true, requires: 'device' } as const;
/** In a tab that is open already. */
export const inTab: ToolNeeds = { gate: 'web', web: 'tab' };

export function useOf({ conversationId, taskId, runId }: ToolContext): BrowserUse {
  return { conversationId, taskId, runId };
}
