import { listAudioDevices, readCallAudio, writeCallAudio } from './call-audio.ts';

/** Some browsers lead only elements to another speaker, and some neither. */
type Player = (HTMLMediaElement | AudioContext) & { setSinkId?(speaker: string): Promise<void> };

/** All in this window that sounds in calls. */
const players = new Set<Player>();

/** It plays on the speaker that the person has chosen for calls, whenever they choose it. Gives what ends that. */
export function playOnCallSpeaker(player: Player): () => void {
  players.add(player);
  void lead(player);
  return () => {
    players.delete(player);
    player.setSinkId?.('').catch(() => {});
  };
}

/** Without an id, the system's speaker. */
export async function setCallOutput(output = ''): Promise<void> {
  writeCallAudio({ output });
  await leadAll();
}

async function leadAll(): Promise<void> {
  await Promise.all([...players].map(lead));
}

async function lead(player: Player): Promise<void> {
  const { outputs } = await listAudioDevices();
  const { output } = readCallAudio();
  const isThere = outputs.some(({ id }) => id === output);
  if (players.has(player)) await player.setSinkId?.(isThere && output ? output : '').catch(() => {});
}

// A headset that is unplugged would take the call's sound with it.
globalThis.navigator?.mediaDevices?.addEventListener('devicechange', () => void leadAll());
