import './status-host.css';
import { Button, IconButton } from '../button.tsx';
import { useBusyAction } from '../hooks/use-busy-action.ts';
import { type NoticeAction, noticeList } from './notices.ts';

const maxShown = 3;

export function StatusHost() {
  return (
    <div class="status-host" role="status" aria-live="polite">
      {noticeList.value.slice(0, maxShown).map(({ id, tone, text, detail, actions, onDismiss }) => (
        <div key={id} class={`status-note tone-${tone}`} data-notice={id}>
          <span title={detail ?? text}>{text}</span>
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
  const [busy, run] = useBusyAction();
  return (
    <Button
      variant={action.primary ? 'primary' : 'secondary'}
      title={action.title}
      busy={busy}
      onClick={() => run(action.run)}
    >
      {action.label}
    </Button>
  );
}
