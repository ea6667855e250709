import { clockTime } from '../../../common/time/format-time.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../server/services.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { Turn } from '../run/turn.ts';
import { chatDelta } from './chat-delta.ts';
import { isAskedAgain, unknownEffectsText } from './earlier-attempts.ts';
import { volatileSections } from './volatile-sections.ts';

/** What one attempt gives the engine to read. From here on the turn counts the chat's lines as seen. */
export function turnInput(s: Services, turn: Turn): Pick<EngineRequest, 'system' | 'input'> {
  const { agent, wakes } = turn.work;
  const stamp = `[${clockTime(s.clock.now(), personZone(s))}] ${agent.name.replaceAll(':', ' ')} (me): `;
  const texts = [
    ...new Set(wakes.map(({ note }) => note)),
    unknownEffectsText(s, [...turn.earlier.map(({ id }) => id), turn.runId]),
    ...turn.repairNotes.map((note) => stamp + note),
    readChat(s, turn),
  ];
  const sections = volatileSections(s, turn.work).map(({ text }) => text);
  return {
    // The prompt builder is not built yet: until then the stable half is the agent's own instructions.
    system: { stable: s.org.instructions(agent.id), volatile: sections.join('\n\n') },
    input: [{ type: 'text', text: texts.filter(Boolean).join('\n\n') }],
  };
}

function readChat(s: Services, turn: Turn): string {
  const { agent, conversationId } = turn.work;
  const fromSeq = conversationId ? firstUnread(s, turn, conversationId) : 0;
  const delta = conversationId ? chatDelta(s, agent.id, conversationId, fromSeq) : undefined;
  turn.steering.startReading(fromSeq, delta?.lastSeq ?? 0);
  return delta?.text ?? '';
}

/** Asked to try again what it had given up, an agent reads once more what came after its last answer. */
function firstUnread(s: Services, { work, earlier }: Turn, chatId: string): number {
  const { agent } = work;
  const readSeq = readSeqOf(s, agent.id, chatId);
  if (earlier.length === 0 || !isAskedAgain(work)) return readSeq;
  const lines = s.chats.messages(chatId, { beforeSeq: readSeq + 1 });
  const answer = lines.findLast(
    ({ authorId, kind, state }) => authorId === agent.id && kind === 'text' && state === 'final',
  );
  return answer?.seq ?? (lines[0]?.seq ?? 1) - 1;
}
