import { previewText } from '../../../../common/chats/preview-text.ts';
import type { Message } from '../../../../common/records/message.ts';
import { joined, quoted } from '../wording.ts';
import { authorName } from './author-name.ts';
import { type Batch, type LineContext, referredMessage } from './line-context.ts';

const maxQuoteChars = 120;

/** What a line answers or replies to; empty when it stands alone. */
export function replyNote(context: LineContext, line: Message, batch: Batch): string {
  const isAnswer = line.kind === 'answer';
  const question = line.meta.answer?.question?.trim();
  const answerTo = (ask: string) => `(${joined(' ', ['answer to', ask, question && quote(question)])})`;
  if (!line.replyTo) return isAnswer ? answerTo('the ask') : '';
  if (!isAnswer && line.kind !== 'text' && batch.has(line.replyTo)) return '';

  const replied = referredMessage(context, line, line.replyTo, batch);
  if (!replied) return '(reply to a deleted message)';
  const author = authorName(context, replied);
  if (isAnswer) return answerTo(replied.authorId === context.agentId ? 'my ask' : `${author}'s ask`);
  return `(reply to ${author}: ${quote(previewText(replied.body, replied.attachments, maxQuoteChars))})`;
}

function quote(text: string): string {
  return quoted(text.replaceAll('"', "'"), maxQuoteChars);
}
