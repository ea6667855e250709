import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { asksForTodo } from '../../../common/blocks/ask-rules.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { isQuestion } from '../../turns/input/answered-question.ts';
import { blockKeyOf } from './block-todo.ts';
import { offers } from './offered-answers.ts';

const linesLookedAt = 20;

/** A question that is no to-do is answered by one of its own options, typed in place of pressed. The line then says so. */
export function answerPlainAsk(services: Services, line: Message, text: string): void {
  const blockKey = plainAskMeant(services, line, text);
  if (!blockKey) return;
  line.meta.answer = { blockKey, summary: summaryLine(text) };
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}

/** Where two questions offer these words, it is for the asker to tell which was meant. */
export function plainAskMeant(services: Services, line: Message, text: string): string | undefined {
  const { silent, meta } = line;
  if (silent || meta.via === 'schedule' || meta.via === 'script') return undefined;
  const [meant, ...others] = asksBefore(services, line).flatMap((asking) =>
    uiBlocksOf(asking.body)
      .filter(({ block }) => isAskBlock(block) && !asksForTodo(block) && offers(block, text))
      .map(({ block, index }) => blockKeyOf(block, `${asking.id}:${index}`)),
  );
  return others.length > 0 ? undefined : meant;
}

/** The line that this one replies to, or those of agents since the person's last words that asked nothing. */
function asksBefore({ chats }: Services, { conversationId, seq, replyTo, authorId, mentions }: Message): Message[] {
  const before = replyTo
    ? [chats.message(replyTo) ?? []].flat()
    : chats.messages(conversationId, { beforeSeq: seq, limit: linesLookedAt });
  const said = before.findLastIndex((one) => one.authorId === authorId && one.kind === 'text' && !isQuestion(one.body));
  return before
    .slice(said + 1)
    .filter(({ authorKind, kind }) => authorKind === 'agent' && kind === 'text')
    .filter((asking) => (asking.meta.asks ?? humanId) === authorId)
    .filter((asking) => mentions.length === 0 || mentions.includes(asking.authorId));
}
