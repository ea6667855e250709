import { maxAttachments, maxBodyLength } from '../../../../../common/chats/line-limits.ts';
import type { Draft } from '../../../data/drafts/draft.ts';

/** Why the runtime would refuse the draft, said before it is sent. */
export function draftProblem({ text, attachments }: Pick<Draft, 'text' | 'attachments'>): string | undefined {
  const extra = text.trim().length - maxBodyLength;
  if (extra > 0)
    return `This message is ${extra.toLocaleString('en')} ${extra === 1 ? 'character' : 'characters'} too long. Shorten it, or attach the text as a file.`;
  if (attachments.length > maxAttachments)
    return `A message can carry ${maxAttachments} files. Remove ${attachments.length - maxAttachments} to send it.`;
  return undefined;
}
