import type { BridgeView } from '../../../../../../common/records/bridge.ts';
import { Button } from '../../../../controls/button.tsx';
import { classes } from '../../../../controls/classes.ts';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { bridgeList } from '../../../../data/lists.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { OwnerLink } from './owner-link.tsx';
import './bridge-row.css';

export function BridgeRow({ bridge }: { bridge: BridgeView }) {
  const { id, externalChatId, status } = bridge;
  const [busy, run] = useBusyAction();

  async function disconnect(): Promise<void> {
    const body = `Telegram chat ${externalChatId}`;
    const question = { title: 'Disconnect Telegram?', body, confirmLabel: 'Disconnect', danger: true };
    if (!(await confirmDialog(question))) return;
    await run(async () => {
      await rpc.call('bridges.disconnect', { id });
      bridgeList.drop(id);
    }, 'Could not disconnect');
  }

  return (
    <li class={classes('details-row bridge-row', status)} aria-label={`Telegram ${externalChatId}`}>
      <Icon name="plugs" />
      <div class="grow">
        <b>Telegram {externalChatId}</b>
        <small class="bridge-status">{bridgeStatusText(bridge)}</small>
        <OwnerLink bridge={bridge}>
          <Button variant="ghost" busy={busy} onClick={disconnect}>
            Disconnect
          </Button>
        </OwnerLink>
      </div>
    </li>
  );
}

function bridgeStatusText({ status, error }: BridgeView): string {
  if (status === 'connecting') return 'Connecting…';
  return status === 'connected' ? 'Connected' : (error ?? 'Error');
}
