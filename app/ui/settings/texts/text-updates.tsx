import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { relativeTime } from '../../controls/time-texts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { canEditSettings } from '../settings-lock.ts';

export function TextUpdates() {
  const { data: feed, error: readError, setData } = useLoad(() => rpc.call('texts.feed'), []);
  const [busy, run] = useBusyAction();
  const error = feed?.error ?? readError;

  async function check(): Promise<void> {
    const checked = await run(() => rpc.call('texts.check'), 'Could not check for updates');
    if (checked) setData(checked);
  }

  return (
    <SettingsGroup
      title="Updates from Tamsel"
      hint="Tamsel fetches improved AI texts from GitHub by itself – no app update needed. A text you or an agent changed stays; the agent gets the changed lines and decides."
    >
      <SettingsRow label="Last check" hint={feed?.checkedAt ? relativeTime(feed.checkedAt) : 'Not checked yet'}>
        <Button busy={busy} disabled={!canEditSettings() || !canCall('texts.check')} onClick={check}>
          Check now
        </Button>
      </SettingsRow>
      {error && <SettingsRow label="The last check did not work" hint={error} />}
      {feed && (
        <SettingsRow
          label="Texts from Tamsel in use"
          hint={
            feed.texts.length > 0
              ? feed.texts.map(({ rel, v }) => <div key={rel}>{`${rel} – version ${v}`}</div>)
              : "None newer than this app's own"
          }
        />
      )}
      {feed?.tasks.map(({ rel, title, date, given }) => (
        <SettingsRow
          key={rel}
          label={title}
          hint={`${date} · ${given ? `given to the Manager ${relativeTime(given)}` : 'waiting'}`}
        />
      ))}
    </SettingsGroup>
  );
}
