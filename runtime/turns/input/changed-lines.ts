// An agent's record shows each line as it was read. Until the agent hears in the line's own chat that it was changed, a turn
// elsewhere would go on with the old words.
import type { LineChange } from '../../../common/chats/line-rules.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { withoutReplyNote } from '../../org/agent-texts/lines/message-text.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import type { Services } from '../../services.ts';
import { type ContextItem, refTarget } from '../ledger/context-item.ts';
import { readLedgerEntry } from '../ledger/read-entry.ts';
import { headerOf } from '../ledger/record/input-pieces.ts';
import { saidToTurn, TurnReader } from '../reader/turn-reader.ts';
import type { Turn } from '../run/turn.ts';
import { belongToTurn, speakersOf } from './speakers.ts';

const linesLookedAt = 200;
const formerChars = 200;

/** The chat lines in the context that a turn goes on in, by id, with each of their copies. */
export type Remembered = ReadonlyMap<string, readonly ContextItem[]>;

export function rememberedLines({ ledger }: Services, { thread, work }: Turn): Remembered {
  const remembered = new Map<string, ContextItem[]>();
  for (const item of ledger.store(work.agent.id, thread).shown()) {
    const id = refTarget(item, 'msg');
    if (id) remembered.set(id, [...(remembered.get(id) ?? []), item]);
  }
  return remembered;
}

/** Tells a turn which of these lines read otherwise now, unless its record or what it is `given` says so. */
export function changedLinesText(services: Services, turn: Turn, remembered: Remembered, given = ''): string {
  const { work } = turn;
  const read = (line: Message) => copiesOf(services, turn, remembered, line);
  const texts = new MessageStore(services.db).editedAmong([...remembered.keys()]).map((line) => {
    const note = noteOfChange(services, line);
    const isApart = line.conversationId !== work.conversationId;
    const text = note && changedLineText(services, turn, line, { isApart });
    if (!text) return '';
    const told = [...read(note), given.includes(text) ? text : ''].join('\n');
    const now = wordsOf(services, work.agent.id, line);
    const isKnown = (copy: string) =>
      copy.includes(now) || (told && (told.includes(formerText(copy)) || isNamed(copy, line)));
    const former = read(line).filter((copy) => !isKnown(copy));
    return former.length > 0 ? text + [...new Set(former.map(formerText))].join('') : '';
  });
  return texts.filter(Boolean).join('\n');
}

/** As which its record shows the line under the numbers of other PCs, by which the note of its change does not name it. */
export function formerTexts(services: Services, turn: Turn, remembered: Remembered, line: Message): string {
  const copies = copiesOf(services, turn, remembered, line).filter((copy) => !isNamed(copy, line));
  return [...new Set(copies.map(formerText))].join('');
}

function copiesOf(services: Services, { thread, work }: Turn, remembered: Remembered, { id }: Message): string[] {
  const store = services.ledger.store(work.agent.id, thread);
  return (remembered.get(id) ?? []).map((item) => readLedgerEntry(services, store, item).text);
}

function isNamed(copy: string, { seq }: Message): boolean {
  return headerOf(copy).split(/[ \]]/).includes(`#${seq}`);
}

/** What tells a turn that a line of its people was edited or deleted. Empty for a line of others. */
export function changedLineText(
  services: Services,
  { runId, work }: Turn,
  line: Message,
  { isApart }: { /** What it asks for is for a turn in its own chat. */ isApart: boolean },
): string {
  const agentId = work.agent.id;
  const note = noteOfChange(services, line);
  if (!note || !belongToTurn(services, runId, speakersOf(services, agentId, [line]))) return '';
  const context = {
    ...lineContext(services, agentId, new TurnReader(services, agentId, runId)),
    isApart: () => isApart,
  };
  return messageLines(context, saidToTurn([note])).lines.join('\n');
}

/** The note of how the line stands now: another PC may have told of a deletion that did not hold. */
function noteOfChange({ chats }: Services, { id, conversationId }: Message): Message | undefined {
  const change: LineChange = chats.message(id) ? 'edited' : 'deleted';
  return chats
    .messages(conversationId, { limit: linesLookedAt })
    .findLast(({ kind, meta }) => kind === 'status' && meta.status?.details?.[change] === id);
}

function wordsOf(services: Services, agentId: string, line: Message): string {
  const [text = ''] = messageLines(lineContext(services, agentId), saidToTurn([line]), { suggestions: true }).lines;
  return services.secrets.redact(text.slice(headerOf(text).length));
}

function formerText(copy: string): string {
  return ` (I had read: ${inQuotes(firstLine(withoutReplyNote(copy.slice(headerOf(copy).length))), formerChars)})`;
}
