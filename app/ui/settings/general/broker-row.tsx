import { useEffect, useState } from 'preact/hooks';
import type { BrokerState, DesktopBroker } from '../../../../common/desktop/desktop-api.ts';
import { Button } from '../../controls/button.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';

/** Sets up the Windows service that lets agents work on the lock screen. No row while there is nothing to do. */
export function BrokerRow({ broker }: { broker: DesktopBroker }) {
  const [current, setCurrent] = useState<BrokerState>();
  useEffect(() => {
    let heard = false;
    const take = (state: BrokerState) => {
      heard = true;
      setCurrent(state);
    };
    const stop = broker.onState(take);
    broker.state().then(
      (state) => heard || take(state),
      () => {},
    );
    return () => {
      heard = true;
      stop();
    };
  }, [broker]);

  if (current?.state === 'other-user') {
    return (
      <SettingsRow
        label="Broker belongs to another Windows user of this PC"
        hint="It serves the Windows user who set it up. Agents in this Windows account work without the lock screen and Windows prompts."
      />
    );
  }
  const hint = current && setUpHint(current);
  if (!hint) return null;
  const { older, state } = current;

  async function setUp(): Promise<void> {
    const failure = older ? 'Could not update the broker' : 'Could not set up the broker';
    const next = await runOrNotify(() => broker.setUp(), failure);
    if (next) setCurrent(next);
  }

  return (
    <SettingsRow label={older ? 'Broker update available' : 'Broker not set up'} hint={hint}>
      <Button busy={state !== 'missing'} onClick={setUp}>
        {older ? 'Update' : 'Set up'}
      </Button>
    </SettingsRow>
  );
}

function setUpHint({ state, why, older }: BrokerState): string | undefined {
  const purpose = 'Lets agents in Trust AI mode operate the lock screen and Windows prompts';
  if (state === 'asking') return 'Answer in the Tamsel dialog';
  if (state === 'waiting') return 'Allow the Windows prompt. If it blinks in the taskbar, click it.';
  if (state !== 'missing') return undefined;
  return why === 'failed' ? `${older ? 'Update' : 'Setup'} failed. ${purpose}.` : purpose;
}
