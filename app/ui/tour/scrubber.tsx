import { useRef } from 'preact/hooks';
import { twoDigits } from '../../../common/time/durations.ts';
import type { Tour, TourState } from './film/tour-state.ts';
import type { Playback } from './use-playback.ts';

export function filmTime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;
}

export function Scrubber({ tour, state, playback }: { tour: Tour; state: TourState; playback: Playback }) {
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
