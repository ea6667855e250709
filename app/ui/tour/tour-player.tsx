import './tour-player.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { twoDigits } from '../../../common/time/durations.ts';
import { Button, IconButton } from '../controls/button.tsx';
import { closestTo } from '../controls/listen.ts';
import type { Tour, TourState } from './film/tour-state.ts';
import { fadeIn } from './scene/box.tsx';
import { TourScene } from './scene/tour-scene.tsx';
import { type Playback, usePlayback } from './use-playback.ts';

const jumpMs = 5000;
const maxScale = 1.6;

export function TourPlayer({ tour, autoplay, onDone }: { tour: Tour; autoplay: boolean; onDone(): void }) {
  const playback = usePlayback(tour, autoplay);
  const { time, playing, started, seek, play, toggle } = playback;
  const state = tour.stateAt(time.value);
  const player = useRef<HTMLDivElement>(null);
  const stage = useRef<HTMLDivElement>(null);
  const [scale, setScale] = useState(0);
  const jump = (ms: number) => () => seek(time.value + ms);
  const running = playing.value ? 'playing' : 'paused';

  useEffect(() => {
    const watch = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      setScale(Math.min(maxScale, width / tour.layout.w, height / tour.layout.h));
    });
    if (stage.current) watch.observe(stage.current);
    return () => watch.disconnect();
  }, [tour]);

  const takesFocus = started.value ? state.end.on && playing.value && '.primary' : '.poster button';
  useEffect(() => {
    if (takesFocus) player.current?.querySelector<HTMLElement>(takesFocus)?.focus();
    else if (!state.end.on) player.current?.focus();
  }, [takesFocus]);

  function onKey(event: KeyboardEvent): void {
    const keys: Record<string, () => void> = {
      ' ': toggle,
      k: toggle,
      ArrowLeft: jump(-jumpMs),
      ArrowRight: jump(jumpMs),
      Home: () => seek(0),
      End: () => seek(tour.duration),
    };
    const action = keys[event.key];
    const pressesButton = event.key === ' ' && closestTo(event, 'button');
    if (!action || pressesButton || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    action();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys repeat what its buttons do.
    <div
      ref={player}
      class="tour-player"
      tabIndex={-1}
      onKeyDown={onKey}
      data-phase={started.value ? (state.end.on ? 'ended' : running) : 'poster'}
      data-time={Math.round(state.t)}
    >
      {/* biome-ignore lint/a11y: a click on the picture repeats the play button. */}
      <div ref={stage} class="stage" onClick={(event) => event.target === stage.current && toggle()}>
        <TourScene tour={tour} state={state} scale={scale} />
        {!started.value && (
          <div class="cover poster">
            <Button large variant="primary" icon="play" onClick={play}>
              Play
            </Button>
          </div>
        )}
        {state.end.on && (
          <div class="cover ending" style={{ opacity: fadeIn(state.end.age, 300) }}>
            <p>Only the Falwick team can read your feedback – it is encrypted on your PC.</p>
            <Button
              large
              onClick={() => {
                seek(0);
                play();
              }}
            >
              Watch again
            </Button>
            <Button large variant="primary" onClick={onDone}>
              Continue
            </Button>
          </div>
        )}
      </div>
      <p class="caption" aria-live="polite">
        {state.caption}
      </p>
      <div class="controls">
        <IconButton icon={playing.value ? 'pause' : 'play'} label={playing.value ? 'Pause' : 'Play'} onClick={toggle} />
        <IconButton icon="arrow-counter-clockwise" label="Back 5 seconds" onClick={jump(-jumpMs)}>
          <small>5</small>
        </IconButton>
        <IconButton icon="arrow-clockwise" label="Forward 5 seconds" onClick={jump(jumpMs)}>
          <small>5</small>
        </IconButton>
        <span class="muted">
          {filmTime(state.t)} / {filmTime(tour.duration)}
        </span>
        <Scrubber tour={tour} state={state} playback={playback} />
      </div>
    </div>
  );
}

function filmTime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;
}

function Scrubber({ tour, state, playback }: { tour: Tour; state: TourState; playback: Playback }) {
  const { duration, chapters } = tour;
  const scrub = useRef<{ wasPlaying: boolean } | undefined>(undefined);
  const percent = (at: number) => `${((100 * at) / duration).toFixed(3)}%`;

  function follow({ clientX, currentTarget }: PointerEvent & { currentTarget: HTMLElement }): void {
    const { left, width } = currentTarget.getBoundingClientRect();
    if (scrub.current) playback.seek(((clientX - left) / width) * duration);
  }
  function letGo(resume: boolean): void {
    if (resume && scrub.current?.wasPlaying && playback.time.value < duration) playback.play();
    scrub.current = undefined;
  }

  return (
    <div
      class="scrubber"
      role="slider"
      tabIndex={0}
      aria-label="Position"
      aria-valuemin={0}
      aria-valuemax={Math.floor(duration / 1000)}
      aria-valuenow={Math.floor(state.t / 1000)}
      aria-valuetext={`${filmTime(state.t)} of ${filmTime(duration)} – ${chapters[state.chapter]?.title}`}
      style={{ '--played': percent(state.t) }}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        scrub.current = { wasPlaying: playback.playing.value };
        playback.pause();
        follow(event);
      }}
      onPointerMove={follow}
      onPointerUp={() => letGo(true)}
      onPointerCancel={() => letGo(false)}
    >
      {chapters.slice(1).map(({ at, title }) => (
        <i key={title} title={title} style={{ left: percent(at) }} />
      ))}
    </div>
  );
}
