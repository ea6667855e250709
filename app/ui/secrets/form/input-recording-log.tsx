import type { RecordingLog } from '../../../../common/records/secret.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { rpc } from '../../foundation/link/rpc.ts';

const actionLabels = { record: 'Recorded', replay: 'Entered', refused: 'Refused', approved: 'Allowed again' };

export function InputRecordingLog({ id }: { id: string }) {
  const { data: log, error, setData } = useLoad(() => rpc.call('secrets.inputLog', { id }), [id]);
  const [busy, run] = useBusyAction();
  if (error) return <small class="toned tone-error">{error}</small>;
  if (!log) return <small>Loading…</small>;

  const allow = () => run(async () => setData(await rpc.call('secrets.inputApprove', { id })));
  return (
    <div class="stack">
      <b>Input recording · {log.device}</b>
      {log.status === 'check' ? (
        <div class="line wrap">
          <small>
            The last replay looked like it did not work. The AI tries again only after you allow it here (or on the
            phone when it asks).
          </small>
          <Button busy={busy} onClick={allow}>
            Allow one more try
          </Button>
        </div>
      ) : (
        <small>Recorded on its device. To change it, ask the AI to record it again.</small>
      )}
      {log.entries
        .toSorted((a, b) => b.at - a.at)
        .map((entry, index) => (
          <small key={index}>{logLine(entry)}</small>
        ))}
    </div>
  );
}

function logLine({ at, action, agent, result }: RecordingLog): string {
  const time = new Date(at).toLocaleString(undefined, { dateStyle: 'short', timeStyle: 'short' });
  return presentTexts([time, actionLabels[action] ?? action, agent, result]).join(' · ');
}
