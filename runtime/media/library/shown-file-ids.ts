import { blockFileIds } from '../../../common/blocks/block-file-ids.ts';
import { kindOf, type Message } from '../../../common/records/message.ts';

/** The blocks of a line that is still being written are not checked yet, and count for nothing. */
export function shownFileIds(line: Message): string[] {
  const inBlocks = kindOf(line).hasBlocks && line.state === 'final' ? blockFileIds(line.body) : [];
  return [...line.attachments.map(({ fileId }) => fileId), ...inBlocks];
}
