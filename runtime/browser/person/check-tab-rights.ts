import { OstrelError } from '../../../common/errors.ts';
import { agentSpace, chatOfSpace, chatSpace, GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';
import { contextChatId, isChatMember } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import type { Where } from '../places/browser-place.ts';

/** The space in which the agent works, unless that is not for those whom its turn is for. */
export function spaceFor(context: ToolContext, where: Exclude<Where, 'own'>): string {
  const chat = contextChatId(context);
  const view = colleagueView(context.services, context.runId);
  const isTheirs = (chatId: string) => !view?.people.some(isOutsider) && view?.readsFrom(chatId) !== undefined;
  if (view && !(where === 'chat' && chat && isTheirs(chat))) {
    const place = where === 'chat' ? "this chat's area" : "the owner's own pane";
    throw new OstrelError('forbidden', `${view.why}. Not ${place}; my own browser is open to me (where: 'own').`);
  }
  return where === 'chat' && chat ? chatSpace(chat) : GLOBAL_SPACE;
}

/** A tab may be named that stands elsewhere: in the person's own pane, in the agent's, or in a chat of the agent. */
export function checkTabRights(context: ToolContext, tab: string, space: string): void {
  const { services, agent, runId } = context;
  const at = services.sideTabs.spaceOfTab(tab) ?? space;
  if (at === space) return;
  const chat = chatOfSpace(at);
  const isOpen =
    at === GLOBAL_SPACE || at === agentSpace(agent.id) || (chat !== undefined && isChatMember(context, chat));
  if (isOpen && !colleagueView(services, runId)) return;
  throw new OstrelError('not_found', `There is no tab ${tab} here. browser.tabs lists those that are open to me.`);
}

/** In a turn for others, a page that opens with the owner's sign-ins is as good as signing in with them. */
export function needsOfOwnersPage({ services, runId }: ToolContext): Need[] {
  if (!colleagueView(services, runId)) return [];
  return [{ capability: 'accounts', about: "The page opens with the owner's sign-ins." }];
}
