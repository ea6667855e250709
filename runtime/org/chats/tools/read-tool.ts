import { is } from '../../../../common/fields/is.ts';
import type { Message } from '../../../../common/records/message.ts';
import { countOf, oneLine } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { parseWhen } from '../../../../common/time/parse-when.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { contextChatId, requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import type { ToolCallResult } from '../../../tools/tool-result.ts';
import { keepWhole, textResult } from '../../../tools/tool-result.ts';
import type { Shown } from '../../../turns/reader/turn-reader.ts';
import type { LineContext } from '../../agent-texts/lines/line-context.ts';
import { lineContext } from '../../agent-texts/lines/line-context.ts';
import { messageLines } from '../../agent-texts/lines/message-lines.ts';
import { readSeqOf } from '../../agent-texts/unread.ts';
import { chatIdField } from './chat-fields.ts';
import { firstAtOrAfter, messageAt } from './find-message.ts';

const windowDays = 2;
const budgetChars = 12_000;
const nearbyOnly = 'said to a model on this PC or in its network alone, and what I read may go on to another';

export const readChatTool = defineTool({
  name: 'chat.read',
  description: `Reads a chat's messages as lines, newest last. Without arguments I get the last ${windowDays} days, up to about ${budgetChars / 1000},000 characters.`,
  direct: ['always'],
  fields: {
    chatId: chatIdField,
    beforeSeq: is.integer(0).maybe().about('Page back from this number.'),
    afterSeq: is.integer(0).maybe().about('Page forward from this number.'),
    from: is
      .text()
      .schema({ minLength: 4 })
      .maybe()
      .about('From this date or time on, e.g. "2026-11-10" or "2026-11-10T14:00".'),
    limit: is.integer(1, 100).maybe().about('Messages per page, default 30.'),
    seq: is.integer(1).maybe().about('One message whole.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ chatId }, context) => reversibleEffect('Read chat', chatId ?? contextChatId(context)),
  run({ chatId: given, beforeSeq, afterSeq, from, limit = 30, seq }, context) {
    const { services, reader } = context;
    const chatId = requireToolChat(context, given);
    if (seq !== undefined) return wholeMessage(context, chatId, seq);

    const since = from === undefined ? 0 : seqBefore(services, chatId, from);
    if (typeof since === 'string') return since;
    const start = from === undefined ? afterSeq : Math.max(since, afterSeq ?? 0);
    const forward = start !== undefined;
    const read = services.chats
      .messages(chatId, forward ? { afterSeq: start, limit: limit + 1 } : { beforeSeq, limit: limit + 1 })
      .filter((line) => line.seq < (beforeSeq ?? Infinity));
    const found = forward ? read.slice(0, limit) : read.slice(-limit);
    const page = reader.lines(found);
    const kept = found.filter((line) => reader.isKeptHome(line)).length;
    const recent = !forward && beforeSeq === undefined ? withinWindow(page) : page;
    const as = lineContext(services, context.agent.id, reader);
    const lines = recent.flatMap((message) => lineWithFiles(as, message) || []);
    const shown = forward ? fitToBudget(lines) : fitToBudget(lines.toReversed()).reverse();
    const left = lines.length - shown.length;
    const goesOn = read.length > limit && recent.length === page.length && left === 0;

    // Lines that were left out for space have not been read.
    if (beforeSeq === undefined && from === undefined && left === 0) {
      noteProgress(context, chatId, page, afterSeq ?? (page.length < limit ? 0 : (page[0]?.seq ?? 1) - 1));
    }
    const text = asLines([
      kept > 0 && `(${countOf(kept, 'line')} left out: ${nearbyOnly})`,
      recent.length < page.length &&
        `(older lines before #${recent[0]?.seq} are past ${windowDays} days: chat.read with from (a date) or beforeSeq)`,
      left > 0 && !forward && `(${left} older lines left out for space: chat.read with beforeSeq or from)`,
      goesOn && !forward && `(there are older lines: chat.read with beforeSeq ${found[0]?.seq})`,
      ...shown,
      left > 0 && forward && `(${left} more lines after these: chat.read with afterSeq = the last #seq shown)`,
      goesOn && forward && `(there are more lines: chat.read with afterSeq ${found.at(-1)?.seq})`,
    ]);
    return text || 'No messages.';
  },
});

function wholeMessage(context: ToolContext, chatId: string, seq: number): ToolCallResult {
  const { services, agent, reader } = context;
  const message = messageAt(services, chatId, seq);
  if (message && reader.isKeptHome(message)) return textResult(`Message #${seq} is left out: ${nearbyOnly}.`);
  const text =
    message && reader.seesLine(message) && lineWithFiles(lineContext(services, agent.id, reader), message, true);
  return text ? keepWhole(textResult(text)) : textResult(`No message #${seq} in this chat.`);
}

function lineWithFiles(reader: LineContext, message: Shown<Message>, whole = false): string {
  const [line] = messageLines(reader, [message], { whole }).lines;
  const files = message.attachments.map(({ name, fileId }) => `${oneLine(name)} (${fileId})`).join(', ');
  return line ? asLines([line, files && `[files: ${files}]`]) : '';
}

/** The number before the first message from that time on, or the text that says why there is none. */
function seqBefore(services: Services, chatId: string, from: string): number | string {
  const text = from.trim();
  // A month or a year begins with its first day.
  const day = /^\d{4}(-\d\d)?$/.test(text) ? `${text}-01-01`.slice(0, 10) : text;
  const at = /^\d{4}-/.test(day) ? parseWhen(day, services.clock.now(), personZone(services)) : undefined;
  if (at === undefined) return `"${from}" is no date I can read – e.g. "2026-11-10" or "2026-11-10T14:00".`;
  const first = firstAtOrAfter(services, chatId, at);
  return first ? first.seq - 1 : `No messages from ${from} on.`;
}

function withinWindow(page: Shown<Message>[]): Shown<Message>[] {
  const since = (page.at(-1)?.createdAt ?? 0) - windowDays * dayMs;
  return page.filter(({ createdAt }) => createdAt >= since);
}

/** The first line is taken whatever its length. */
function fitToBudget(lines: string[]): string[] {
  let total = 0;
  return lines.filter((line, index) => {
    total += line.length + 1;
    return index === 0 || total <= budgetChars;
  });
}

/** Only a page that joins what the agent had read moves its mark. */
function noteProgress(context: ToolContext, chatId: string, page: Message[], pageStart: number): void {
  const { services, agent, runId } = context;
  const last = page.findLast(({ state }) => state !== 'streaming');
  if (!last || chatId !== context.conversationId || pageStart > readSeqOf(services, agent.id, chatId)) return;
  services.turns.noteReadProgress(agent.id, runId, last.seq);
}
