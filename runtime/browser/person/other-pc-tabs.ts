import { AgentView } from '../../../common/browser/agent-view.ts';
import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { isOpenIn } from '../../../common/browser/open-web.ts';
import { asText } from '../../../common/json.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { openSites } from './open-sites.ts';

/** What people have open in the same space on their other PCs. */
export function otherPcTabLines(context: ToolContext, space: string): string[] {
  const { sideTabs, pcs } = context.services;
  const { tabs = [] } = sideTabs.layout()?.[space] ?? {};
  const web = openSites(context);
  const view = new AgentView(new HiddenBySite(), web && ((site) => isOpenIn(web, site)));
  const lines = tabs.flatMap(({ panel, device, url, title }) => {
    if (panel !== 'remote' || typeof device !== 'string' || typeof url !== 'string') return [];
    const pc = pcs.store.get(device)?.name ?? 'another PC';
    const address = view.isOpen([url]) ? cleanAddress(url) : view.address([url]);
    const name = view.text(asText(title), [url]);
    return `- on ${pc} · ${address ?? '(an address I do not show)'}${name && ` · "${name}"`}`;
  });
  if (lines.length === 0) return [];
  return ["Open on the person's other PCs (they run there; I see them, I work in the tabs above):", ...lines];
}
