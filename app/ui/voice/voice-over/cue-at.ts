import type { Cue } from '../../../../common/blocks/block.ts';
import { clamp } from '../../../../common/clamp.ts';

interface CuePlace {
  /** The line to speak now, the share of its time that is over, and the seconds that are left. */
  current?: Cue;
  share: number;
  left: number;
  /** The line after this time, and the seconds until it begins. */
  next?: Cue;
  until: number;
}

export function cueAt(cues: readonly Cue[], time: number): CuePlace {
  const next = cues.find(({ start }) => start > time);
  const current = cues.slice(0, next ? cues.indexOf(next) : undefined).findLast(({ end }) => end > time);
  return {
    current,
    share: current ? clamp((time - current.start) / (current.end - current.start), 0, 1) : 0,
    left: current ? Math.max(0, current.end - time) : 0,
    next,
    until: next ? next.start - time : 0,
  };
}
