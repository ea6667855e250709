import type { Services } from '../services.ts';
import { colleaguesBehind } from '../visibility/colleague-turn.ts';
import { colleaguesNow } from '../visibility/turn-now.ts';

/** Parts work with the rights of those for whom work was split: nobody else's turn learns what they brought back. */
export function isOpenNow(services: Pick<Services, 'runs'>, { parentRunId }: { parentRunId: string }): boolean {
  const people = colleaguesNow();
  if (people.length === 0) return true;
  const behind = colleaguesBehind(services, parentRunId);
  return people.every((id) => behind.includes(id));
}
