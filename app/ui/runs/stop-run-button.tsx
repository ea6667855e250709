import { useState } from 'preact/hooks';
import { Button } from '../controls/button.tsx';
import { authorName } from '../data/organisation.ts';
import { cancelRun, type ShownRun } from './cancel-run.ts';

/** How long a stopped run may take to leave the bar. */
const settleMs = 5000;

export function StopRunButton({ variant = 'ghost', ...run }: ShownRun & { variant?: 'ghost' | 'secondary' }) {
  const [stopping, setStopping] = useState(false);
  const name = authorName(run.agentId);

  async function stop(): Promise<void> {
    setStopping(true);
    const stopped = await cancelRun(run);
    setTimeout(() => setStopping(false), stopped ? settleMs : 0);
  }

  return (
    <Button
      variant={variant}
      icon="stop-circle"
      title={`Stop ${name} now – others keep working`}
      aria-label={`${stopping ? 'Stopping' : 'Stop'} ${name}`}
      disabled={stopping}
      onClick={stop}
    >
      {stopping ? 'Stopping…' : 'Stop'}
    </Button>
  );
}
