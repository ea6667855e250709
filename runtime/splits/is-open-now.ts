import type { SplitGroup } from '../../common/records/split.ts';
import { besideTurns, hearsHomeWords } from '../models/home/home-notes.ts';
import type { Services } from '../services.ts';
import { colleaguesBehind } from '../visibility/colleague-turn.ts';
import { colleaguesNow, homeNow } from '../visibility/turn-now.ts';
import { homeOfGroup } from './picked-model.ts';

/**
 * Parts work with the rights of those for whom work was split, and as near: no other turn learns what they brought back. `home`:
 * the model that was picked for the words of the turn that asks, because it is at home.
 */
export function isOpenNow(
  services: Services,
  group: Pick<SplitGroup, 'id' | 'agentId' | 'parentRunId'>,
  home = homeNow(),
): boolean {
  if (!home && homeOfGroup(services, group) && !hearsHomeWords(services, besideTurns(group.agentId))) return false;
  return mayEndNow(services, group);
}

/** Whoever ends the work learns nothing of what it is. */
export function mayEndNow(services: Pick<Services, 'runs'>, group: Pick<SplitGroup, 'parentRunId'>): boolean {
  const people = colleaguesNow();
  if (people.length === 0) return true;
  const behind = colleaguesBehind(services, group.parentRunId);
  return people.every((id) => behind.includes(id));
}
