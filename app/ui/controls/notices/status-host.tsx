import './status-host.css';
import { createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button, IconButton } from '../button.tsx';
import { classes } from '../classes.ts';
import { CountedText } from '../counted-text.tsx';
import { useBusyAction } from '../hooks/use-busy-action.ts';
import { topDialog } from '../layers/layers.ts';
import { showInTopLayer } from '../layers/top-layer.ts';
import { type NoticeAction, noticeList, noticePriority, type StatusNotice } from './notices.ts';

/** Of each kind: however many stand there, a failure is told. */
const maxShown = 3;
const passes = ({ priority, floats }: StatusNotice) => floats || priority === noticePriority.toast;

/**
 * What stands until something is done about it has a place of its own, and passing notices float over the page. While a
 * dialog is open, those stand above it: what fails in a dialog has to be seen and heard there.
 */
export function StatusHost() {
  const passing = noticeList.value
    .filter(passes)
    .slice(0, maxShown)
    .sort((a, b) => a.priority - b.priority);
  const standing = noticeList.value.filter((notice) => !passes(notice)).slice(0, maxShown);
  const dialog = topDialog.value?.element;
  return (
    <div class="status-place">
      <Notes notices={standing} />
      {dialog ? (
        createPortal(<Notes key={dialog} notices={passing} floating />, dialog)
      ) : (
        <Notes notices={passing} floating />
      )}
    </div>
  );
}

function Notes({ notices, floating }: { notices: StatusNotice[]; floating?: boolean }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (host.current ? showInTopLayer(host.current) : undefined), []);
  return (
    <div ref={host} class={classes('status-host', floating && 'floating')} role="status" aria-live="polite">
      {notices.map(({ id, tone, text, detail, actions, onDismiss }) => (
        <div key={id} class={`status-note tone-${tone}`} data-notice={id}>
          <span title={detail ?? text}>
            <CountedText text={text} />
          </span>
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
