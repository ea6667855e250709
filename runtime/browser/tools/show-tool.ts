import { attempt } from '../../../common/attempt.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import { agentSpace, chatOfSpace, chatSpace, remoteTabId, type StoredTab } from '../../../common/records/side-tabs.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { webUrl } from '../../../common/web-address.ts';
import { choosePanePlace, isInCompany } from '../../pane/shares/pane-people.ts';
import type { Services } from '../../services.ts';
import { contextChatId, requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { colleagueView, inOwnTurn } from '../../visibility/colleague-turn.ts';
import { WindowLine } from '../person/ask-window.ts';
import { needsOfOwnersPage } from '../person/check-tab-rights.ts';
import { type BrowserId, browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import { closedPaneNote } from './closed-pane.ts';
import { alsoShared, type PaneWish, paneOf } from './pane-wish.ts';
import { needsOfShowing, requireShown, shownToOthers } from './show-to-others.ts';

const person = is.text(90);
const elsewhere = 'Where a side pane is closed it stays closed, with a mark: I tell them to open it.';

export const showTool = defineTool({
  name: 'browser.show',
  description:
    "Puts my own browser in front of a person as a tab in their side pane, live: the person I work for unless I name one (person: an id from my people), on their PC (pc: one of theirs; else the one I am on or their only one) – it shows on their other PCs and phones too. Whoever sees it watches me work and can take it over – sign in, type what I lack – and hands it back to me; back: true takes it away again. share gives other people (ids, or 'all') the same view to use. where: 'chat' puts it in a chat's area instead (this chat or chatId: everyone in that chat).",
  fields: {
    person: person.maybe().about('Whose pane (default: the person I work for).'),
    pc: is.text(128).maybe().about('Which of their PCs, by id or name.'),
    share: is.list(person, 50).maybe().about("Other people who see and use it too, or ['all']."),
    where: is
      .oneOf(['chat', 'agent'])
      .maybe()
      .about("chat: a chat's area instead of a person's pane; agent: my area on my agent page (pages only)."),
    chatId: is.text(128).maybe().about("With where: 'chat', another chat of mine."),
    url: is.text(4000).maybe().about('Leave out to show my own browser.'),
    newTab: is.boolean.maybe().about("In a chat's area or mine: else my preview tab, which my next page replaces."),
    back: is.boolean.maybe().about('Takes my own browser out of every pane and ends its shares.'),
  },
  onlyHere: ({ host }) =>
    host.sideBrowser &&
    "With url it is a web page – a site, background, a page I am building – which opens there with that PC's logins, so they see it for themselves rather than only read my description. To read or work in a page myself I use browser.open.",
  beside: { back: { only: [], why: 'it takes my browser out of every pane, whoever has it there' } },
  windowArgs: ['url', 'newTab'],
  category: 'read',
  does: ({ url }) => (url ? 'sends' : 'adds'),
  shows: 'inside',
  needs: {
    gate: 'web',
    web: 'show',
    more: ({ back, ...wish }, context) => {
      const showing = back ? [] : needsOfShowing(context, wish);
      return showing.length === 0 && wish.url ? needsOfOwnersPage(context) : showing;
    },
    byOt: ['side.open', 'pane.open', 'pane.share'],
  },
  reaches: 'nobody',
  refusedNow(context, args) {
    const { where, chatId, share = [] } = args;
    const isOther = chatId && chatId !== contextChatId(context);
    if (isOther && where !== 'chat') return "Nothing was shown: chatId goes with where: 'chat'.";
    if (where && share.length > 0)
      return 'Nothing was shown: an area is for everyone there, and share goes with the pane of a person. I make a call for each.';
    return unknownPerson(context, args);
  },
  describe: ({ back, url, ...wish }, context) => {
    const shown = back ? undefined : shownToOthers(context, { url, ...wish });
    const effect = reversibleEffect(
      back
        ? 'Take my browser back out of the side panes'
        : url
          ? `Show ${firstChars(url, 200)} in a side pane`
          : 'Show my own browser in a side pane',
    );
    if (!shown?.site) return effect;
    return { ...effect, wish: `show ${shown.to} ${shown.site}, signed in as you`, names: { shown: shown.site } };
  },
  async run({ where, chatId, back, url, newTab, ...wish }, context) {
    const { id: agentId, name } = context.agent;
    const by = { id: agentId, name, at: context.services.clock.now() };
    const entry = { id: `agent:${agentId}`, panel: 'agent', agentId, by };
    if (back) return textResult(await takeBack(context.services, entry));
    if (!url) shownBrowser(context);
    requireShown(context, { where, chatId, url, ...wish });
    if (!where) return url ? showPageTo(context, url, wish) : showToPerson(context, entry, wish);
    const place = areaOf(context, where, chatId);
    if (url) return showPageIn(context, url, { ...place, newTab });
    if (where === 'agent') {
      throwBadRequest("My agent page shows my own browser already; I give it to a person or put it in a chat's area.");
    }
    const browserId = shownBrowser(context);
    context.services.sideTabs.putTab(place.space, entry);
    context.services.paneShares.noteShown(entry);
    context.services.browsers.leaveForPerson(browserId, { use: useOf(context) });
    return textResult(
      `My browser is now a tab in ${place.area}, for everyone there. ${closedPaneNote(context) || elsewhere} ${liveText(context)}`,
    );
  },
});

function liveText({ fromPc }: ToolContext): string {
  const wake = fromPc ? '' : '; when they hand it back I am woken in the chat of my last browser step';
  return `There they watch me live and can take my browser over${wake}.`;
}

/** People see the agent's own browser, with all that it opened for its owner. */
function shownBrowser({ services, agent, runId }: ToolContext): BrowserId {
  const view = colleagueView(services, runId);
  if (!view) return browserOfTurn(services, { agent, runId });
  throw new OstrelError(
    'forbidden',
    `For ${view.names} I work in a browser apart, without my own tabs and sign-ins, and nobody can watch it or take it over. I send a screenshot or the address instead.`,
  );
}

const unknownPerson = inOwnTurn(({ services }: ToolContext, { person, share = [] }: PaneWish) => {
  const named = [...(person ? [person] : []), ...share.filter((one) => one !== 'all')];
  const unknown = named.find((id) => !isInCompany(services, id));
  return unknown === undefined ? undefined : `Person not found: ${unknown}. people.list shows them.`;
});

async function takeBack({ sideTabs, paneShares }: Services, entry: StoredTab): Promise<string> {
  const places = sideTabs.removeTab(entry.id).length + (await paneShares.end(entry));
  if (places === 0) return 'My browser was in no side pane.';
  return `Took my browser back (${places} ${places === 1 ? 'place' : 'places'}).`;
}

function areaOf(context: ToolContext, where: 'chat' | 'agent', given?: string): { space: string; area: string } {
  if (where === 'agent') return { space: agentSpace(context.agent.id), area: 'my area on my agent page' };
  if (!given && !contextChatId(context)) {
    throwBadRequest(
      "This run has no chat, so there is no chat area: I give it to a person (person, pc) or put a page in my area (where: 'agent').",
    );
  }
  const chatId = requireToolChat(context, given);
  return { space: chatSpace(chatId), area: given ? `the area of chat ${chatId}` : "this chat's area" };
}

async function showToPerson(context: ToolContext, entry: StoredTab, wish: PaneWish): Promise<ToolCallResult> {
  const { services, agent, signal } = context;
  const { paneShares } = services;
  const browserId = shownBrowser(context);
  const { to, others, nameOf } = paneOf(context, wish);
  const by = { id: agent.id, name: agent.name };
  const put = await paneShares.put(to, entry, { pc: wish.pc, mode: 'share', by, signal });
  paneShares.notePlace(entry.id, put, to);
  if (to !== humanId) paneShares.noteShown(entry);
  services.browsers.leaveForPerson(browserId, { use: useOf(context) });
  if (others.length > 0) await paneShares.share(entry, { add: others, by }, signal);
  const closed = services.pcs.isThisPc(put.pc.id) && closedPaneNote(context);
  const text = `My browser is now a tab in ${nameOf(to)}'s side pane on ${services.pcs.nameOf(put.pc.id)} (and their other PCs and phones). ${closed || elsewhere} ${liveText(context)}${alsoShared(others, nameOf)}`;
  return { ...textResult(text), structured: { person: to, pc: put.pc.id } };
}

/** Opens a page in an area of the window, where whoever sees the area sees it. */
async function showPageIn(
  context: ToolContext,
  typed: string,
  { space, area, newTab }: { space: string; area: string; newTab?: boolean },
): Promise<ToolCallResult> {
  const url = readAddress(typed);
  const page = { action: 'open' as const, url, show: true, space, ...(newTab && { newTab }) };
  const { tab = '' } = await new WindowLine(context).ask(page);
  const text = `Opened ${url} in ${area} (tab ${tab}). ${chatOfSpace(space) ? closedPaneNote(context) : ''}`.trimEnd();
  return { ...textResult(text), structured: { url, tab } };
}

/** Opens a page in somebody's pane, with the sign-ins of the PC that it is on. Whoever isn't the owner presses it first. */
async function showPageTo(context: ToolContext, typed: string, wish: PaneWish): Promise<ToolCallResult> {
  const { services, agent, signal } = context;
  const { paneShares, pcs } = services;
  const url = readAddress(typed);
  const { to, others, nameOf } = paneOf(context, wish);
  const place = choosePanePlace(services, to, { pc: wish.pc, preferred: services.sideTabs.deviceId });
  const isOwners = pcs.isThisPc(place.pc.id) || pcs.isOwnPc(place.pc.id);
  if (others.length > 0 && !isOwners) {
    throwBadRequest(
      `A page I open on ${nameOf(to)}'s PC runs there with their logins and is theirs to share; I give it to each person on their own PC instead, or share it from one of the CEO's PCs.`,
    );
  }
  const by = { id: agent.id, name: agent.name };
  const put = await paneShares.put(to, { id: '', url }, { pc: place.pc.id, mode: 'open', by, signal });
  const { pc, id: tab } = put;
  if (others.length > 0) {
    const elsewhere = { id: remoteTabId(pc.id, tab), panel: 'remote', device: pc.id, tab, url };
    await paneShares.share(pcs.isThisPc(pc.id) ? { id: tab, url } : elsewhere, { add: others, by }, signal);
  }
  const closed = pcs.isThisPc(pc.id) ? closedPaneNote(context) : '';
  const opened = isOwners
    ? `Opened ${url} in ${nameOf(to)}'s pane on ${pcs.nameOf(pc.id)} (tab ${tab}).${alsoShared(others, nameOf)}`
    : `Put ${url} into ${nameOf(to)}'s pane on ${pcs.nameOf(pc.id)}. It loads there once they press "Open page".`;
  return { ...textResult(`${opened} ${closed}`.trimEnd()), structured: { url, tab, person: to, pc: pc.id } };
}

function readAddress(typed: string): string {
  try {
    return attempt(() => new URL(webUrl(typed)).href) ?? webUrl(typed);
  } catch (error) {
    throwBadRequest(errorText(error), { param: 'url' });
  }
}
