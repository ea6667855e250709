import { effect } from '@preact/signals';
import { together } from '../../controls/listen.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';
import { liveCalls } from '../state/call-store.ts';
import { acceptCall } from './answer-ring.ts';

const ringListedMs = 15_000;

/** A call that was accepted on the phone's own call screen is taken as soon as this page knows that it rings. */
export function takeAcceptedCalls(): () => void {
  let stopWaiting = () => {};

  function accepted(wanted: unknown): void {
    stopWaiting();
    const stop = effect(() => {
      const ring = liveCalls.items.value.find(({ callId }) => callId === wanted);
      if (!ring) return;
      queueMicrotask(() => stopWaiting());
      if (ring.state === 'ringing') queueMicrotask(() => void acceptCall(ring));
    });
    const timer = setTimeout(stop, ringListedMs);
    stopWaiting = together(stop, () => clearTimeout(timer));
  }

  return together(
    onNative('call.accepted', ({ callId }) => callId && accepted(callId)),
    onNative('port', () => void nativePost({ t: 'call.accepted' })),
    () => stopWaiting(),
  );
}
