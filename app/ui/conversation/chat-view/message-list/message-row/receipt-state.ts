import { humanId } from '../../../../../../common/ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { isSending, type Line } from '../../../../data/lines/line.ts';

export type ReceiptState = 'transcribing' | 'sending' | 'waiting' | 'sent' | 'delivered' | 'seen';

/** How far one of the person's own lines has come. Agents at home on this PC have it; of others, `reached` tells. */
export function receiptState(
  line: Line,
  members: readonly Member[],
  livesHere: (id: string) => boolean,
  reached: readonly string[] = [],
): ReceiptState {
  if (isSending(line)) return line.meta.pending ?? 'sending';
  const { mentions, seq } = line;
  const readers = members.filter(
    ({ memberId }) => memberId !== humanId && (mentions.length === 0 || mentions.includes(memberId)),
  );
  if (readers.length === 0 || !readers.every(({ memberId }) => livesHere(memberId) || reached.includes(memberId)))
    return 'sent';
  if (!readers.every(({ memberId }) => livesHere(memberId))) return 'delivered';
  const hasRead = ({ readSeq }: Member) => readSeq >= seq;
  return (mentions.length > 0 ? readers.every(hasRead) : readers.some(hasRead)) ? 'seen' : 'delivered';
}
