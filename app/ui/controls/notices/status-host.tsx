import './status-host.css';
import { createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button, IconButton } from '../button.tsx';
import { useBusyAction } from '../hooks/use-busy-action.ts';
import { topDialog } from '../layers/layers.ts';
import { showInTopLayer } from '../layers/top-layer.ts';
import { type NoticeAction, noticeList, noticePriority, type StatusNotice } from './notices.ts';

const maxShown = 3;

/** While a dialog is open, passing notices stand above it: what fails in a dialog has to be seen and heard there. */
export function StatusHost() {
  const shown = noticeList.value.slice(0, maxShown);
  const dialog = topDialog.value?.element;
  const raised = dialog ? shown.filter(({ priority }) => priority === noticePriority.toast) : [];
  return (
    <>
      <Notes notices={shown.filter((notice) => !raised.includes(notice))} />
      {dialog && createPortal(<Notes key={dialog} notices={raised} />, dialog)}
    </>
  );
}

function Notes({ notices }: { notices: StatusNotice[] }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (host.current ? showInTopLayer(host.current) : undefined), []);
  return (
    <div ref={host} class="status-host" role="status" aria-live="polite">
      {notices.map(({ id, tone, text, detail, actions, onDismiss }) => (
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
