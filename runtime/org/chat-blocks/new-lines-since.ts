import type { Message } from '../../../common/records/message.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { clockTime } from '../../../common/time/format-time.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { belongToTurn, speakersOf } from '../../turns/input/speakers.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { lineMark } from '../agent-texts/lines/line-header.ts';

export interface NewLineSince {
  author: string;
  /** "09:05" */
  at: string;
  seq: number;
  text: string;
  /** Said by, or for, others than the turn is for. */
  isApart: boolean;
  /** By which its words are found once it is deleted. */
  mark: string;
}

/** What others wrote in a chat after the line an agent has seen; when it has seen none there, since its turn began. */
export function newLinesSince(
  services: Services,
  { agentId, runId }: { agentId: string; runId?: string },
  chatId: string,
  seenSeq: number,
  startedAt: number,
): NewLineSince[] {
  const counts = ({ kind, authorId, silent, state, body }: Message) =>
    kind === 'text' && authorId !== agentId && !silent && state !== 'streaming' && body.trim() !== '';
  const isApart = (line: Message) =>
    runId !== undefined && !belongToTurn(services, runId, speakersOf(services, agentId, [line]));
  // A line may go into a chat of which the turn's people read nothing.
  const view = colleagueView(services, runId);
  const mayRead = !view || view.isMail || view.run.conversationId === chatId;
  const look = () => {
    const lines =
      seenSeq > 0
        ? services.chats.messages(chatId, { afterSeq: seenSeq })
        : services.chats.messages(chatId).filter(({ createdAt }) => createdAt >= startedAt);
    return lines
      .filter((line) => counts(line) && (mayRead || view.reads(line)))
      .map((line) => ({
        author: memberDisplayName(services, line.authorId) || 'someone',
        at: clockTime(line.createdAt, personZone(services)),
        seq: line.seq,
        text: cutText(line.body, 160),
        isApart: isApart(line),
        mark: lineMark(line),
      }));
  };
  return guarded(services.log, 'the pre-send look failed', look, { chatId }) ?? [];
}

export function lineMarksOf(lines: NewLineSince[]): string {
  return lines.map(({ mark }) => mark).join(' ');
}

/** The send tool looks for new lines only where a person would read an answer that ignores them. */
export function hasPresentHuman({ chats }: Services, chatId: string): boolean {
  return chats.members(chatId).some(({ kind }) => kind === 'human');
}
