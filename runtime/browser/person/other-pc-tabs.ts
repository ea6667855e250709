import { asText } from '../../../common/json.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import type { Services } from '../../services.ts';

/** What people have open in the same space on their other PCs. */
export function otherPcTabLines({ sideTabs, pcs }: Pick<Services, 'sideTabs' | 'pcs'>, space: string): string[] {
  const { tabs = [] } = sideTabs.layout()?.[space] ?? {};
  const lines = tabs.flatMap(({ panel, device, url, title }) => {
    if (panel !== 'remote' || typeof device !== 'string' || typeof url !== 'string') return [];
    const pc = pcs.store.get(device)?.name ?? 'another PC';
    const name = asText(title) && ` · "${asText(title)}"`;
    return `- on ${pc} · ${cleanAddress(url) ?? '(an address I do not show)'}${name}`;
  });
  if (lines.length === 0) return [];
  return ["Open on the person's other PCs (they run there; I see them, I work in the tabs above):", ...lines];
}
