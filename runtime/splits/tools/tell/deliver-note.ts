import type { SplitGroupView, SplitPart } from '../../../../common/records/split.ts';
import { hasEnded } from '../../../../common/records/split.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTurn } from '../../../turns/input/words-of.ts';
import { colleaguesBehind } from '../../../visibility/colleague-turn.ts';
import { fullOrigin } from '../../full-origin.ts';

/** Brings a part's note to its origin, wherever that is now, and says when it reads it. */
export async function noteToOrigin(
  services: Services,
  splitId: string,
  group: SplitGroupView,
  note: string,
): Promise<string> {
  const { splits, turns, wakes } = services;
  const { id, agentId, conversationId, taskId } = group;
  if (splits.tellWaiting(splitId, note)) return 'my origin reads it in the result of the call it waits in';
  // A key of its own: the wake for results goes as soon as these are read, whatever a part has asked since.
  const wokenBy = wordsOfTurn(services, group.parentRunId);
  const about = { agentId, conversationId, taskId, origin: fullOrigin(services, group), wokenBy };
  const wake = () => void wakes.wake({ ...about, reason: 'child', note, coalesceKey: `split-notes:${id}` });
  // Its agent may be at work for others now, whose turn its words don't belong in.
  const peopleOf = (runId: string) => colleaguesBehind(services, runId).sort().join();
  const isOrigins = ({ runId }: { runId: string }) => peopleOf(runId) === peopleOf(group.parentRunId);
  const turn = turns.activity().find((live) => live.agentId === agentId && !live.split && isOrigins(live));
  if (turn && (await turns.tell(agentId, turn.runId, note, wake)) !== 'held') {
    return 'my origin reads it at its next step';
  }
  wake();
  return 'it wakes my origin';
}

/** Nothing when no way leads to the part now. */
export async function noteToPart(services: Services, part: SplitPart, note: string): Promise<string | undefined> {
  const { splits, turns, log } = services;
  const { id, agentId } = part;
  const lane = turns.splitLanes(agentId).find(({ splitId }) => splitId === id);
  const again = () =>
    void guardedAsync(log, "a part's missed note was not delivered", () => noteToPart(services, part, note), {
      splitId: id,
    });
  if (lane && (await turns.tell(agentId, lane.runId, note, again)) !== 'held') return 'it reads it at its next step';
  return splits.noteFor(id, note) ? 'it reads it when it starts' : undefined;
}

/** To all parts of an agent that have not ended. */
export function noteToParts(services: Services, agentId: string, note: string): void {
  const groups = services.splits.list({ agentId, active: true });
  for (const part of groups.flatMap(({ splits }) => splits).filter((one) => !hasEnded(one)))
    void guardedAsync(services.log, 'a part was not told', () => noteToPart(services, part, note), {
      splitId: part.id,
    });
}
