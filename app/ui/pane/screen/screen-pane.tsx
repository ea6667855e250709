import { Button } from '../../controls/button.tsx';
import { Centered } from '../../controls/empty-state.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { timeOfDay } from '../../controls/time-texts.ts';
import { computerActivity, computerUseText, resumeComputerUse, stopComputerUse } from '../../data/computer-activity.ts';
import { canCall } from '../../foundation/link/session.ts';
import { useScreenPicture } from './use-screen-picture.ts';
import '../browsers/live-browser.css';
import { pcText } from '../../foundation/pc-text.ts';
import './screen-pane.css';
import { useEffect, useState } from 'preact/hooks';
import { listen, together } from '../../controls/listen.ts';

/** This PC's screen, with what agents do there and the person's Stop. */
export function ScreenPane() {
  const live = useWindowLive();
  const mayLook = canCall('computer.preview');
  const { picture, error } = useScreenPicture(live && mayLook);
  const state = computerActivity.value;
  const isUsed = state?.active === true && !state.stopped;
  const status = !mayLook
    ? pcText('The screen is shown on this PC only.')
    : (error ??
      (state?.stopped
        ? 'Computer use is stopped.'
        : isUsed
          ? computerUseText(state)
          : picture && `${live ? 'Live' : 'Paused'} · ${timeOfDay(picture.at)}`));

  return (
    <section class="live-browser screen-pane" aria-label={pcText('Screen of this PC')}>
      <div class="steer">
        {isUsed && canCall('computer.stop') && <SwitchButton label="Stop" run={stopComputerUse} />}
        {state?.stopped && canCall('computer.resume') && <SwitchButton label="Resume" run={resumeComputerUse} />}
        <small role="status" class={error ? 'error' : isUsed ? 'live' : undefined}>
          {status}
        </small>
      </div>
      <div class="stage">
        {picture ? (
          <img src={picture.dataUrl} width={picture.width} height={picture.height} alt={pcText('Screen of this PC')} />
        ) : (
          mayLook &&
          !error && (
            <Centered>
              <Spinner label="Loading the screen" />
            </Centered>
          )
        )}
      </div>
    </section>
  );
}

function SwitchButton({ label, run }: { label: 'Stop' | 'Resume'; run(): Promise<void> }) {
  const [busy, start] = useBusyAction();
  const isStop = label === 'Stop';
  return (
    <Button variant={isStop ? 'secondary' : 'primary'} danger={isStop} busy={busy} onClick={() => start(run)}>
      {label}
    </Button>
  );
}

const isLive = () => !document.hidden && document.hasFocus();

/** Whether the person looks at this window now. */
function useWindowLive(): boolean {
  const [live, setLive] = useState(isLive);
  useEffect(() => {
    const look = () => setLive(isLive());
    return together(
      listen(window, 'focus', look),
      listen(window, 'blur', look),
      listen(document, 'visibilitychange', look),
    );
  }, []);
  return live;
}
