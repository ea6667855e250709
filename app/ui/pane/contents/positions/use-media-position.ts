import type { RefObject } from 'preact';
import { useEffect } from 'preact/hooks';
import { listen, together } from '../../../controls/listen.ts';
import { latestPosition, onTabPosition, reportPosition, startPositions } from './tab-positions.ts';
import { ownEventsMs, personsMs } from './use-scroll-position.ts';

/** Players that are this close are at the same place. */
const sameSeconds = 0.5;

/** The player in the pane goes where the same tab was paused or wound to elsewhere, and tells the same of itself. */
export function useMediaPosition(tab: string, pane: RefObject<HTMLElement | null>): void {
  useEffect(() => (pane.current && startPositions() ? followPlaying(tab, pane.current) : undefined), [tab]);
}

function followPlaying(tab: string, pane: HTMLElement): () => void {
  const playerNow = () => pane.querySelector<HTMLMediaElement>('video, audio');
  let [ownUntil, toldAt] = [0, Number.NEGATIVE_INFINITY];

  function apply(): void {
    const [player, time] = [playerNow(), latestPosition(tab)?.time];
    if (!player || time === undefined || player.readyState === 0) return;
    if (Math.abs(player.currentTime - time) <= sameSeconds) return;
    ownUntil = Date.now() + ownEventsMs;
    player.currentTime = time;
  }

  function moved(): void {
    const player = playerNow();
    if (!player?.duration || Date.now() < ownUntil) return;
    const { currentTime: time, duration } = player;
    toldAt = Date.now();
    reportPosition(tab, { time, fraction: Number.isFinite(duration) ? time / duration : 0 });
  }

  apply();
  return together(
    listen(pane, 'seeking', moved, { capture: true }),
    listen(pane, 'pause', moved, { capture: true }),
    listen(pane, 'loadedmetadata', apply, { capture: true }),
    onTabPosition(tab, () => Date.now() - toldAt >= personsMs && apply()),
  );
}
