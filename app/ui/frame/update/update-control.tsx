import './update-control.css';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { clamp } from '../../../../common/clamp.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { ProgressRing } from '../../controls/progress-ring.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { useNow } from '../../controls/use-now.ts';
import { updateState } from '../../data/load/store-state.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import type { PageEvents } from '../../foundation/link/page-events.ts';
import { installingText, usualFailure } from '../../settings/about/update-texts.ts';

const percentOf = ({ percent = 0 }: PageEvents['update.state']): number => clamp(Math.round(percent), 0, 100);

type Update = PageEvents['update.state'];

const tell = (command: 'apply' | 'defer') => runOrNotify(() => desktopApi?.updates?.[command]?.(), usualFailure);

/** The state of the desktop app's update, and the way to it; in a phone-sized window a cell of the header. */
export function UpdateControl({ compact }: { compact?: boolean }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isAsked, setAsked] = useState(false);
  const update = updateState.value;
  const restartAt = update?.restartAt;
  useEffect(() => void (restartAt && setAsked(true)), [restartAt]);

  const shown = update && updateGlyph(update);
  if (!shown) return null;
  const { glyph, label, action } = shown;
  const isOpen = isAsked && update.status === 'downloaded';
  const isInstalling = update.status === 'installing';
  return (
    <div class="update-control">
      <button
        ref={button}
        type="button"
        class={`icon-button touch-target normal ${update.status}`}
        aria-label={label}
        title={compact ? label : undefined}
        aria-haspopup={action === 'menu' ? 'dialog' : undefined}
        aria-expanded={action === 'menu' ? isOpen : undefined}
        disabled={!action}
        onClick={() => (action === 'menu' ? setAsked(!isOpen) : tell('apply'))}
      >
        {glyphs[glyph](update)}
      </button>
      {!compact && !isOpen && (
        <span class="tip" role={isInstalling ? 'status' : undefined} aria-hidden={!isInstalling}>
          {label}
        </span>
      )}
      <Popover
        open={isOpen}
        anchor={button.current}
        placement={compact ? 'bottom-end' : 'right-end'}
        label="Update"
        class="update-popover"
        onClose={() => setAsked(false)}
      >
        <ReadyUpdate update={update} onClose={() => setAsked(false)} />
      </Popover>
    </div>
  );
}

const glyphs: Record<NonNullable<ReturnType<typeof updateGlyph>>['glyph'], (update: Update) => ComponentChildren> = {
  download: () => <Icon name="download-simple" size={21} />,
  progress: (update) => (
    <ProgressRing value={percentOf(update)} size={36} stroke={3}>
      {percentOf(update)}%
    </ProgressRing>
  ),
  ready: () => <Icon name="check" size={20} />,
  restarting: () => <Spinner size={20} label="Installing" />,
  retry: () => <Icon name="arrow-clockwise" size={20} />,
};

function ReadyUpdate({ update, onClose }: { update: Update; onClose(): void }) {
  const { availableVersion, restartAt, message, needsPassword } = update;
  const choose = (command: 'apply' | 'defer') => {
    onClose();
    void tell(command);
  };
  return (
    <>
      <b>{availableVersion ? `Version ${availableVersion}` : 'Update ready'}</b>
      {restartAt ? <Countdown until={restartAt} /> : message && <p>{message}</p>}
      <div class="line">
        <Button onClick={() => choose('defer')}>Later</Button>
        <Button variant="primary" onClick={() => choose('apply')}>
          {needsPassword ? 'Install' : 'Restart'}
        </Button>
      </div>
    </>
  );
}

function Countdown({ until }: { until: number }) {
  const left = until - useNow(secondMs);
  return <p>Restarting in {Math.max(0, Math.ceil(left / secondMs))} s</p>;
}

interface UpdateGlyph {
  glyph: 'download' | 'progress' | 'ready' | 'restarting' | 'retry';
  label: string;
  /** What a press does, if anything. */
  action?: 'apply' | 'menu';
}

/** How the rail shows an update; nothing while there is none. */
function updateGlyph(update: PageEvents['update.state']): UpdateGlyph | undefined {
  const { status, automaticInstall, needsPassword, availableVersion, failure, message } = update;
  switch (status) {
    case 'available':
      return { glyph: 'download', label: automaticInstall ? 'Update' : 'Download', action: 'apply' };
    case 'downloading':
      return { glyph: 'progress', label: `Downloading (${percentOf(update)} %)` };
    case 'downloaded':
      return { glyph: 'ready', label: needsPassword ? 'Install update' : 'Restart to update', action: 'menu' };
    case 'installing':
      return { glyph: 'restarting', label: installingText };
    case 'error':
      if (!availableVersion || (failure !== 'download' && failure !== 'open')) return undefined;
      return { glyph: 'retry', label: message || usualFailure, action: 'apply' };
    default:
      return undefined;
  }
}
