import { hostOfPage } from '../../../common/browser/agent-view.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isSiteOpen, passSite } from '../person/pass-site.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';

/** A tab of the agent's own browser. Its page may be there by the yes of an earlier turn, which has ended with that one. */
export async function enterOwnTab(context: ToolContext, tab?: string, passed: readonly string[] = []) {
  const { browsers } = context.services;
  const find = () => browsers.tabOf(browserOfTurn(context.services, context), tab, useOf(context));
  const found = await find();
  const site = hostOfPage(found.page.url());
  // A yes that was said on another PC is noted there alone.
  if (passed.includes(site) || isSiteOpen(context, site)) return found;
  await passOwnPage(context, site);
  // It may have gone on while the person thought about it.
  return enterOwnTab(context, found.tab, [...passed, site]);
}

export function passOwnPage(context: ToolContext, site: string): Promise<void> {
  return passSite(context, site, `the page of ${site} that is open in its own browser`);
}
