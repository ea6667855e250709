import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import { chatSpace, type StoredTab } from '../../../common/records/side-tabs.ts';
import { isInCompany, paneTargets } from '../../pane/shares/pane-people.ts';
import type { Services } from '../../services.ts';
import { contextChatId, requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { inTab } from './tool-parts.ts';

const person = is.text(90);
const live =
  'Where it is closed it stays closed, with a mark: I tell them to open it. Then they watch me live and can take my browser over; when they hand it back I am woken in the chat of my last browser step.';

interface Shown {
  person?: string;
  pc?: string;
  share?: string[];
}

export const showTool = defineTool({
  name: 'browser.show',
  description:
    "Puts my own browser in front of a person as a tab in their side pane, live: the person I work for unless I name one (person: an id from my people), on their PC (pc: one of theirs; else the one I am on or their only one) – it shows on their other PCs and phones too. Whoever sees it watches me work and can take it over – sign in, type what I lack – and hands it back to me; back: true takes it away again. share gives other people (ids, or 'all') the same view to use. where: 'chat' puts it in a chat's area instead (this chat or chatId: everyone in that chat).",
  fields: {
    person: person.maybe().about('Whose pane (default: the person I work for).'),
    pc: is.text(128).maybe().about('Which of their PCs, by id or name.'),
    share: is.list(person, 50).maybe().about("Other people who see and use it too, or ['all']."),
    where: is.oneOf(['chat']).maybe().about("A chat's area instead of a person's pane."),
    chatId: is.text(128).maybe().about("With where: 'chat', another chat of mine."),
    back: is.boolean.maybe().about('Takes my own browser out of every pane and ends its shares.'),
  },
  category: 'read',
  needs: inTab,
  describe: ({ back }) =>
    reversibleEffect(back ? 'Take my browser back out of the side panes' : 'Show my own browser in a side pane'),
  async run({ where, chatId, back, ...shown }, context) {
    const { id: agentId, name } = context.agent;
    const by = { id: agentId, name, at: context.services.clock.now() };
    const entry = { id: `agent:${agentId}`, panel: 'agent', agentId, by };
    if (back) return textResult(await takeBack(context.services, entry));
    return where === 'chat' ? textResult(showInChat(context, entry, chatId)) : showToPerson(context, entry, shown);
  },
});

async function takeBack({ sideTabs, paneShares }: Services, entry: StoredTab): Promise<string> {
  const places = sideTabs.removeTab(entry.id).length + (await paneShares.end(entry));
  if (places === 0) return 'My browser was in no side pane.';
  return `Took my browser back (${places} ${places === 1 ? 'place' : 'places'}).`;
}

function showInChat(context: ToolContext, entry: StoredTab, given?: string): string {
  if (!given && !contextChatId(context)) {
    throwBadRequest('This run has no chat, so there is no chat area: I give it to a person (person, pc).');
  }
  const chatId = requireToolChat(context, given);
  context.services.sideTabs.putTab(chatSpace(chatId), entry);
  context.services.browsers.leaveForPerson(context.agent.id);
  const area = given ? `the area of chat ${chatId}` : "this chat's area";
  return `My browser is now a tab in ${area}, for everyone there. ${live}`;
}

async function showToPerson(
  { services, agent, signal }: ToolContext,
  entry: StoredTab,
  { person: named, pc, share = [] }: Shown,
): Promise<ToolCallResult> {
  const { paneShares, people } = services;
  const { managerId = '' } = agent;
  const to = named ?? (isPersonId(managerId) && isInCompany(services, managerId) ? managerId : humanId);
  const nameOf = (id: string) => (id === humanId ? 'the CEO' : (people.nameOf(id) ?? id));
  const all = share.includes('all') ? paneTargets(services).map(({ id }) => id) : share;
  const others = [...new Set(all)].filter((id) => id !== to);
  const by = { id: agent.id, name: agent.name };

  const put = await paneShares.put(to, entry, { pc, mode: 'share', by, signal });
  paneShares.notePlace(entry.id, put, to);
  services.browsers.leaveForPerson(agent.id);
  if (others.length > 0) await paneShares.share(entry, { add: others, by }, signal);
  const also = others.length > 0 ? ` Also shared with ${others.map(nameOf).join(', ')}.` : '';
  const text = `My browser is now a tab in ${nameOf(to)}'s side pane on ${put.pc.name} (and their other PCs and phones). ${live}${also}`;
  return { ...textResult(text), structured: { person: to, pc: put.pc.id } };
}
