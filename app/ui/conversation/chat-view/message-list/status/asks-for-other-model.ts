import { isPlainObject } from '../../../../../../common/json.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';

/** Whether the line still asks if another model may answer than the one that was chosen. */
export function asksForOtherModel(line: Line): boolean {
  const offer = offerOf(line);
  if (!offer) return false;
  const later = linesOf(line.conversationId).filter(({ seq }) => seq > line.seq);
  return !later.some((one) => offerOf(one) || (one.authorId === offer.agentId && one.state !== 'failed'));
}

export function offerOf({ kind, meta }: Line): { agentId: string; model: string } | undefined {
  const offer = kind === 'status' && meta.status?.details?.offer;
  if (!isPlainObject(offer)) return undefined;
  const { agentId, model } = offer;
  return typeof agentId === 'string' && typeof model === 'string' ? { agentId, model } : undefined;
}
