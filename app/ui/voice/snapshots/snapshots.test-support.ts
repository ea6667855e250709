// Runs in an open page beside the app's own script, over a link of its own, and shows an agent what a call would.
import { openSocket } from '../../foundation/link/open-socket.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { lookFrames, shownFrames } from './frames.ts';
import { cutOut, cutOutRegion, sharedView, stopShare, toggleShare } from './shared-view.ts';

void rpc.start(openSocket);

const snapshots = {
  rpc,
  toggleShare,
  stopShare,
  shownFrames,
  lookFrames,
  cut: (...corners: Parameters<typeof cutOutRegion>) => (cutOut.value = cutOutRegion(...corners)),
  shown: () => sharedView.peek()?.kind,
  track: () => sharedView.peek()?.stream.getVideoTracks()[0],
};
Object.assign(globalThis, { snapshots });

export type Snapshots = typeof snapshots;
