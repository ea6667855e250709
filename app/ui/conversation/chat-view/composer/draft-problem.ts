import { maxAttachments, maxBodyLength } from '../../../../../common/chats/line-limits.ts';
import { tooLongText, tooManyFiles } from '../../../../../common/text/too-long.ts';
import type { Draft } from '../../../data/drafts/draft.ts';

/** Why the runtime would refuse the draft, said before it is sent. */
export function draftProblem({ text, attachments }: Pick<Draft, 'text' | 'attachments'>): string | undefined {
  const tooLong = tooLongText(text.trim(), maxBodyLength);
  if (tooLong) return `This message is ${tooLong}. Shorten it, or attach the text as a file.`;
  return tooManyFiles('A message', attachments.length, maxAttachments) || undefined;
}
