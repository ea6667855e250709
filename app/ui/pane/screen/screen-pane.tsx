import '../browsers/live-browser.css';
import './screen-pane.css';
import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { ScreenPicture } from '../../../../common/records/computer-state.ts';
import { Button } from '../../controls/button.tsx';
import { Centered } from '../../controls/empty-state.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { listen, together } from '../../controls/listen.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { timeOfDay } from '../../controls/time-texts.ts';
import { computerActivity, computerUseText, resumeComputerUse, stopComputerUse } from '../../data/computer-activity.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isRefusedForGood } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';

const pauseMs = 2000;

/** This PC's screen, with what agents do there and the person's Stop. */
export function ScreenPane() {
  const state = computerActivity.value;
  const isUsed = state?.active === true && !state.stopped;
  const live = useWindowLive(isUsed);
  const mayLook = canCall('computer.preview');
  const { picture, error } = useScreenPicture(live && mayLook);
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

/** Whether the person may look at this window now. An agent that works in another one has taken the focus from it. */
function useWindowLive(isUsed: boolean): boolean {
  const isLive = () => !document.hidden && (isUsed || document.hasFocus());
  const [live, setLive] = useState(isLive);
  useLayoutEffect(() => {
    const look = () => setLive(isLive());
    look();
    return together(
      listen(window, 'focus', look),
      listen(window, 'blur', look),
      listen(document, 'visibilitychange', look),
    );
  }, [isUsed]);
  return live;
}

/** The PC's screen, again and again while `live`. A picture that fails leaves the last one. */
function useScreenPicture(live: boolean): { picture?: ScreenPicture; error?: string } {
  const [picture, setPicture] = useState<ScreenPicture>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    if (!live) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;

    async function look(): Promise<void> {
      const taken = await rpc.call('computer.preview', {}).catch((failure: unknown) => ({ failure }));
      if (isOver) return;
      const failed = 'failure' in taken;
      setError(failed ? errorText(taken.failure) : undefined);
      if (!failed) setPicture(taken);
      if (!failed || !isRefusedForGood(taken.failure)) timer = setTimeout(look, pauseMs);
    }

    void look();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [live]);
  return { picture, error };
}
