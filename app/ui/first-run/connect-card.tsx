import { Button } from '../controls/button.tsx';
import { Rows } from '../controls/layout/rows.tsx';
import { usePairing } from '../data/devices.ts';
import { JoinRow } from '../settings/devices/pairing/join-row.tsx';
import { SetupCard } from './setup-card.tsx';

/** Ends with the first run: this PC then has the settings of the company that it joined. */
export function ConnectCard({ onBack }: { onBack(): void }) {
  const outgoing = usePairing()?.outgoing;
  return (
    <SetupCard id="first-run-connect" title="Connect to an existing company" plain busy={false}>
      <Rows>
        <JoinRow outgoing={outgoing} />
      </Rows>
      <div>
        <Button large onClick={onBack}>
          Back
        </Button>
      </div>
    </SetupCard>
  );
}
