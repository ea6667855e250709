import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { requireMemberIds } from '../../tools/resolve-members.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { teamWord } from '../work/giving/work-target.ts';

/** A member's id, or "team". */
export function readOwner(context: ToolContext, given = ''): string {
  const word = given.trim().toLowerCase();
  if (['', 'me', 'self', 'myself'].includes(word)) return context.agent.id;
  if (word === teamWord) return teamWord;
  if (word === 'person' || word === humanId) return humanId;
  return requireMemberIds(context, [given])[0] ?? humanId;
}

/** Whoever takes work on must know when it is done. */
export function checkDoneWhen({ agent }: ToolContext, owner: string, doneWhen: string | undefined): void {
  if (owner === agent.id || isHumanId(owner) || doneWhen?.trim()) return;
  throwBadRequest('A task I give needs doneWhen: the outcome in one line – what exists or changed when it is done.');
}
