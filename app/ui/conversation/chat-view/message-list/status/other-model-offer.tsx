import { isPlainObject } from '../../../../../../common/json.ts';
import { Button } from '../../../../controls/button.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../foundation/link/session.ts';

/** Whether the line still asks if another model may answer than the one that was chosen. */
export function asksForOtherModel(line: Line): boolean {
  const offer = offerOf(line);
  if (!offer) return false;
  const later = linesOf(line.conversationId).filter(({ seq }) => seq > line.seq);
  return !later.some((one) => offerOf(one) || (one.authorId === offer.agentId && one.state !== 'failed'));
}

export function OtherModelOffer({ line }: { line: Line }) {
  const [busy, run] = useBusyAction();
  const offer = offerOf(line);
  if (!offer || !canCall('models.letOther')) return null;
  const { agentId, model } = offer;
  const letOther = () => rpc.call('models.letOther', { agentId, conversationId: line.conversationId });
  return (
    <Button disabled={busy} onClick={() => run(letOther, 'Could not switch the model')}>
      Answer with {model}
    </Button>
  );
}

function offerOf({ kind, meta }: Line): { agentId: string; model: string } | undefined {
  const offer = kind === 'status' && meta.status?.details?.offer;
  if (!isPlainObject(offer)) return undefined;
  const { agentId, model } = offer;
  return typeof agentId === 'string' && typeof model === 'string' ? { agentId, model } : undefined;
}
