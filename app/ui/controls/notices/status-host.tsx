import './status-host.css';
import { useState } from 'preact/hooks';
import { Button, IconButton } from '../button.tsx';
import { type NoticeAction, noticeList } from './notices.ts';

const maxShown = 3;

export function StatusHost() {
  return (
    <div class="status-host" role="status" aria-live="polite">
      {noticeList.value.slice(0, maxShown).map(({ id, tone, text, actions, onDismiss }) => (
        <div key={id} class={`status-note tone-${tone}`} data-notice={id}>
          <span title={text}>{text}</span>
          {actions?.map((action) => (
            <StatusAction key={action.label} action={action} />
          ))}
          {onDismiss && <IconButton icon="x" iconSize={12} size="small" label="Dismiss" onClick={onDismiss} />}
        </div>
      ))}
    </div>
  );
}

function StatusAction({ action }: { action: NoticeAction }) {
  const [busy, setBusy] = useState(false);
  async function run(): Promise<void> {
    setBusy(true);
    try {
      await action.run();
    } finally {
      setBusy(false);
    }
  }
  return (
    <Button variant={action.primary ? 'primary' : 'secondary'} busy={busy} onClick={run}>
      {action.label}
    </Button>
  );
}
