import { blockFileIds } from '../../../common/blocks/block-file-ids.ts';
import type { Message } from '../../../common/records/message.ts';

/** The blocks of a line that is still being written are not checked yet, and count for nothing. */
export function shownFileIds({ attachments, kind, state, body }: Message): string[] {
  const inBlocks = kind === 'text' && state === 'final' ? blockFileIds(body) : [];
  return [...attachments.map(({ fileId }) => fileId), ...inBlocks];
}
