import { useSignal } from '@preact/signals';
import { useEffect, useLayoutEffect } from 'preact/hooks';
import { clamp } from '../../../common/clamp.ts';
import { listen } from '../controls/listen.ts';
import type { Tour } from './film/tour-state.ts';

/** A stalled tab does not make the film jump. */
const maxFrameMs = 100;

export type Playback = ReturnType<typeof usePlayback>;

export function usePlayback(tour: Tour, autoplay: boolean) {
  const time = useSignal(0);
  const playing = useSignal(autoplay);
  const started = useSignal(autoplay);

  function seek(to: number): void {
    time.value = tour.clamp(to);
    started.value = true;
  }
  function play(): void {
    seek(time.value < tour.duration ? time.value : 0);
    playing.value = true;
  }
  function pause(): void {
    playing.value = false;
  }

  useLayoutEffect(() => {
    if (!playing.value) return;
    let last = performance.now();
    let frame = requestAnimationFrame(function advance(now) {
      seek(time.value + clamp(now - last, 0, maxFrameMs));
      last = now;
      if (time.value < tour.duration) frame = requestAnimationFrame(advance);
      else pause();
    });
    return () => cancelAnimationFrame(frame);
  }, [playing.value]);

  useEffect(() => {
    let pausedByHiding = false;
    return listen(document, 'visibilitychange', () => {
      if (!document.hidden && pausedByHiding) play();
      pausedByHiding = document.hidden && playing.value;
      if (pausedByHiding) pause();
    });
  }, []);

  return { time, playing, started, seek, play, pause, toggle: () => (playing.value ? pause() : play()) };
}
