import { allAgentsById, peopleById } from '../data/organisation.ts';
import { offeredAreas } from '../foundation/page-signals.ts';
import { goTo } from '../foundation/routes/router.ts';

/** What opens the page of an agent or a colleague; nothing for others, and while there are no such pages. */
export function profileTarget(memberId = ''): { title: string; open(): void } | undefined {
  if (!offeredAreas.value.includes('team')) return undefined;
  if (allAgentsById.value.has(memberId)) return { title: 'Open agent', open: () => goTo.agent(memberId) };
  return peopleById.value.has(memberId) ? { title: 'Open profile', open: () => goTo.person(memberId) } : undefined;
}
