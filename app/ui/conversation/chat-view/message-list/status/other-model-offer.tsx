import { Button } from '../../../../controls/button.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../foundation/link/session.ts';
import { offerOf } from './asks-for-other-model.ts';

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
