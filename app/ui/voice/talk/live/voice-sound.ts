import { signal } from '@preact/signals';

const shared = new WeakMap<BaseAudioContext, MediaStreamAudioDestinationNode>();

/** What this window's live voice says, for the other people in its call. They hear no provider. */
export const voiceSound = signal<MediaStream | undefined>(undefined);

/** Whatever a live voice plays there goes here too. */
export function soundForOthers(output: AudioContext): MediaStreamAudioDestinationNode {
  const known = shared.get(output) ?? output.createMediaStreamDestination();
  shared.set(output, known);
  return known;
}
