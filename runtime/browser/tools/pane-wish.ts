import { humanId, isPersonId } from '../../../common/ids.ts';
import { isInCompany, paneTargets } from '../../pane/shares/pane-people.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

/** In whose pane an agent puts something, and who else is to see it. */
export interface PaneWish {
  person?: string;
  pc?: string;
  share?: string[];
}

export function paneOf({ services, agent }: ToolContext, { person, share = [] }: PaneWish) {
  const { people } = services;
  const { managerId = '' } = agent;
  const to = person ?? (isPersonId(managerId) && isInCompany(services, managerId) ? managerId : humanId);
  const all = share.includes('all') ? paneTargets(services).map(({ id }) => id) : share;
  const others = [...new Set(all)].filter((id) => id !== to);
  return { to, others, nameOf: (id: string) => (id === humanId ? 'the CEO' : (people.nameOf(id) ?? id)) };
}

export function alsoShared(others: readonly string[], nameOf: (id: string) => string): string {
  return others.length > 0 ? ` Also shared with ${others.map(nameOf).join(', ')}.` : '';
}
