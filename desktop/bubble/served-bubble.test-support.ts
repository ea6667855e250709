import type { Timers } from '../../common/time/timers.ts';
import { FloatRequests } from './bubble-requests.ts';
import type { BubbleWork } from './model/bubble-work.ts';
import { FloatBar, type FloatPlace, type Shot } from './model/bubble.ts';

const area = { x: 0, y: 0, width: 1280, height: 800 };

interface ServedParts {
  work: BubbleWork;
  shot(): Promise<Shot>;
  /** Of its page. */
  script?: string;
  timers?: Timers;
  kept?: FloatPlace;
}

/** The bubble as its page reaches it, on a screen that shows nothing. */
export function servedBubble({ work, shot, script = '', timers, kept }: ServedParts) {
  const requests = new FloatRequests(
    () => script,
    () => bar,
  );
  const bar: FloatBar = new FloatBar({
    frame: {
      bounds: area,
      setBounds() {},
      workArea: () => area,
      cursor: async () => ({ x: 0, y: 0 }),
      show() {},
      hide() {},
      redraw() {},
      menu() {},
    },
    work,
    shot,
    timers,
    kept,
    primaryArea: area,
    recording: (take) => requests.recording(take),
    isRecording: () => requests.isRecording,
    keep() {},
    open() {},
    endCall() {},
    shownChanged() {},
    log() {},
  });
  return { bar, requests };
}
