import { secondMs } from '../../../../../common/time/durations.ts';
import { desktopApi, phoneHostPort } from '../../../foundation/hosts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { playOnCallSpeaker } from '../../devices/call-speaker.ts';
import { sharedView } from '../../snapshots/shared-view.ts';
import { speechOutlet } from '../../speech-out/speech-channel.ts';
import { callDropped } from './voice-talk.ts';

/** The runtime gives the call up by then. */
const lostMs = 10 * secondMs;

const pageHidden = 'A browser in the background may stop the microphone, so the call ended as you left this page.';

interface TalkEnds {
  /** The page or its link is gone. */
  gone(why?: string): void;
  /** The person has left the page, which can still send what they said. */
  left(why: string): void;
}

/** Keeps the screen on, and ends all talk with the page or its link. Gives what ends that. */
export function whileTalking({ gone, left }: TalkEnds): () => void {
  const over = new AbortController();
  addEventListener('pagehide', () => gone(), { signal: over.signal });
  over.signal.addEventListener(
    'abort',
    onLongLoss(() => gone(callDropped)),
  );
  // A browser in the background stops the microphone without a word. Those that can show a screen do not, and whoever
  // shows one looks at something else.
  const onHide = () => document.hidden && sharedView.peek()?.kind !== 'screen' && left(pageHidden);
  if (!desktopApi && !phoneHostPort) document.addEventListener('visibilitychange', onHide, { signal: over.signal });
  over.signal.addEventListener('abort', playOnCallSpeaker(speechOutlet.context));
  void keepScreenOn(over.signal);
  return () => over.abort();
}

/** The runtime has given a call up, or nobody knows what it does. */
export function onLongLoss(end: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const unfollow = rpc.status.subscribe((status) => {
    if (status === 'open') {
      clearTimeout(timer);
      timer = undefined;
    } else timer ??= setTimeout(end, lostMs);
  });
  return () => {
    unfollow();
    clearTimeout(timer);
  };
}

export async function keepScreenOn(over: AbortSignal): Promise<void> {
  const lock = await (navigator.wakeLock as WakeLock | undefined)?.request('screen').catch(() => undefined);
  const release = () => void lock?.release().catch(() => {});
  if (over.aborted) release();
  else over.addEventListener('abort', release, { once: true });
}
