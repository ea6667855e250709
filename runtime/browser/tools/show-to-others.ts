// Whoever is shown a page of the owner's uses it with the owner's sign-ins: an agent asks each time before it shows one.

import { throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { choosePanePlace } from '../../pane/shares/pane-people.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { peopleFor } from '../../visibility/company-lists.ts';
import { ownerReads } from '../../visibility/readers.ts';
import { type PaneWish, paneOf } from './pane-wish.ts';

export interface Showing extends PaneWish {
  /** In the area of a chat, for everybody there. */
  where?: string;
  chatId?: string;
  /** A page in the owner's window; else the agent's own browser. */
  url?: string;
}

interface Shown {
  /** The people besides the owner, by name. */
  to: string;
  /** Empty while the agent's browser shows no page. */
  site: string;
}

/** Nothing when nobody but the owner is to see a page of the owner's. */
export function shownToOthers(context: ToolContext, wish: Showing): Shown | undefined {
  const names = viewersOf(context, wish);
  if (names.length === 0) return undefined;
  const { browsers } = context.services;
  const address = wish.url ?? browsers.viewOf(context.agent.id)?.active?.url() ?? '';
  return { to: names.join(', '), site: urlHost(address) };
}

export function needsOfShowing(context: ToolContext, wish: Showing): Need[] {
  const shown = shownToOthers(context, wish);
  return shown?.site ? [{ capability: 'accounts', eachTime: true, about: openedBy(shown) }] : [];
}

function openedBy({ to, site }: Shown): string {
  return `${to} will see ${site} as you see it, signed in as you, and can click, type and send there in your name until you end the sharing. Other sites stay closed to them.`;
}

/** Right before it is shown: the page may have gone on to another site since the question. */
export function requireShown(context: ToolRun, wish: Showing): void {
  const shown = shownToOthers(context, wish);
  if (shown?.site === '') {
    throwBadRequest('My browser shows no web page yet. I open the page that they are to see, then I show it.');
  }
  if (shown) context.yes.require({ shown: shown.site });
}

function viewersOf(context: ToolContext, wish: Showing): string[] {
  const { services } = context;
  const { db, pcs } = services;
  if (wish.where === 'agent') return [];
  if (wish.where === 'chat') {
    const chatId = wish.chatId ?? contextChatId(context) ?? '';
    // The owner reads it, in the question.
    const others = peopleFor(services, ownerReads).filter(({ id, status }) => id !== humanId && status !== 'revoked');
    return others.filter(({ id }) => colleagueChatAccess(db, id, chatId)).map(({ name }) => name);
  }
  const { to, others, nameOf } = paneOf(context, wish);
  // On their own PC, a page opens without anything of the owner's.
  const isTheirs = () => {
    const { pc } = choosePanePlace(services, to, { pc: wish.pc, preferred: services.sideTabs.deviceId });
    return wish.url !== undefined && !pcs.isThisPc(pc.id) && !pcs.isOwnPc(pc.id);
  };
  return [...(to === humanId || isTheirs() ? [] : [to]), ...others.filter((id) => id !== humanId)].map(nameOf);
}
