import { attempt } from '../../../common/attempt.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { chatOfSpace, remoteTabId } from '../../../common/records/side-tabs.ts';
import { webUrl } from '../../../common/web-address.ts';
import { choosePanePlace } from '../../pane/shares/pane-people.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { WindowLine } from '../person/ask-window.ts';
import { closedPaneNote } from './closed-pane.ts';
import { alsoShared, type PaneWish, paneOf } from './pane-wish.ts';

/** Opens a page in an area of the window, where whoever sees the area sees it. */
export async function showPageIn(
  context: ToolContext,
  typed: string,
  { space, area, newTab }: { space: string; area: string; newTab?: boolean },
): Promise<ToolCallResult> {
  const url = readAddress(typed);
  const page = { action: 'open' as const, url, show: true, space, ...(newTab !== undefined && { newTab }) };
  const { tab = '' } = await new WindowLine(context).ask(page);
  const text = `Opened ${url} in ${area} (tab ${tab}). ${chatOfSpace(space) ? closedPaneNote(context) : ''}`.trimEnd();
  return { ...textResult(text), structured: { url, tab } };
}

/** Opens a page in somebody's pane, with the sign-ins of the PC that it is on. Whoever isn't the owner presses it first. */
export async function showPageTo(context: ToolContext, typed: string, wish: PaneWish): Promise<ToolCallResult> {
  const { services, agent, signal } = context;
  const { paneShares, pcs } = services;
  const url = readAddress(typed);
  const { to, others, nameOf } = paneOf(context, wish);
  const place = choosePanePlace(services, to, { pc: wish.pc, preferred: services.sideTabs.deviceId });
  const isOwners = pcs.isThisPc(place.pc.id) || pcs.isOwn(place.pc.id);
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
    ? `Opened ${url} in ${nameOf(to)}'s pane on ${pc.name} (tab ${tab}).${alsoShared(others, nameOf)}`
    : `Put ${url} into ${nameOf(to)}'s pane on ${pc.name}. It loads there once they press "Open page".`;
  return { ...textResult(`${opened} ${closed}`.trimEnd()), structured: { url, tab, person: to, pc: pc.id } };
}

function readAddress(typed: string): string {
  try {
    return attempt(() => new URL(webUrl(typed)).href) ?? webUrl(typed);
  } catch (error) {
    throwBadRequest(errorText(error), { param: 'url' });
  }
}
