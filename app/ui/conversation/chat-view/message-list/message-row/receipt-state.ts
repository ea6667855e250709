import { humanId } from '../../../../../../common/ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { isSending, type Line } from '../../../../data/lines/line.ts';

export type ReceiptState = 'sending' | 'waiting' | 'sent' | 'delivered' | 'seen';

/** How far one of the person's own lines has come. Only agents at home on this PC are known to have it. */
export function receiptState(line: Line, members: readonly Member[], livesHere: (id: string) => boolean): ReceiptState {
  if (isSending(line)) return line.meta.pending === 'waiting' ? 'waiting' : 'sending';
  const { mentions, seq } = line;
  const readers = members.filter(
    ({ memberId }) => memberId !== humanId && (mentions.length === 0 || mentions.includes(memberId)),
  );
  if (readers.length === 0 || !readers.every(({ memberId }) => livesHere(memberId))) return 'sent';
  const hasRead = ({ readSeq }: Member) => readSeq >= seq;
  return (mentions.length > 0 ? readers.every(hasRead) : readers.some(hasRead)) ? 'seen' : 'delivered';
}
