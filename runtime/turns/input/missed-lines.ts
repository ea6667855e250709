import { isOtherHuman } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { isNearbyLine } from '../../models/home/nearby-line.ts';
import type { Services } from '../../services.ts';
import { colleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import type { Turn } from '../run/turn.ts';

const linesLookedAt = 30;

/**
 * The line after which the turn's context lacks what was said. Where the owner and colleagues talk in one chat, or a model
 * nearby is picked for some lines, the agent has read some of it in another thread. Elsewhere it may have said something
 * from there: what a mail wanted, say.
 */
export function lastKnownSeq(services: Services, turn: Turn, chatId: string, readSeq: number): number {
  const { chats, ledger, runs } = services;
  const { thread, work, runId, route } = turn;
  const mayHaveRead = route.apart || chats.members(chatId).some(({ memberId }) => isOtherHuman(memberId));
  const store = ledger.store(work.agent.id, thread);
  const isKnown = ({ id, authorId, runId: writer }: Message) => {
    if (!mayHaveRead && (!writer || authorId !== work.agent.id)) return true;
    if (!writer) return store.withRef(`msg:${id}`).length > 0;
    return threadOfTurn({ runs }, { runId: writer }) === thread;
  };
  const view = colleagueView(services, runId);
  const lines = chats
    .messages(chatId, { beforeSeq: readSeq + 1, limit: linesLookedAt })
    .filter((line) => line.kind !== 'status' && (!view || view.reads(line)));
  const isClosed = (line: Message) => !route.apart && isNearbyLine(services, work.agent.id, line);
  const missed = lines.slice(lines.findLastIndex((line) => isClosed(line) || isKnown(line)) + 1)[0];
  return missed ? missed.seq - 1 : readSeq;
}
