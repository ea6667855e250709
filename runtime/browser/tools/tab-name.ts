import { cutText } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { keptWebsites } from '../../pane/window-websites.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';

/** What the owner knows a tab by, who never sees its id: for questions to them alone. */
export function tabName(context: ToolContext, tab: string): string {
  const { sideTabs, browsers } = context.services;
  const website = keptWebsites(sideTabs.layout() ?? {}).find(({ id }) => id === tab);
  const url = tryParseUrl(
    website?.url ?? browsers.lastSeen(browserOfTurn(context.services, context), { tab })?.url ?? '',
  );
  return url ? cutText(`${url.host}${url.pathname}`.replace(/\/$/, ''), 80) : tab;
}
