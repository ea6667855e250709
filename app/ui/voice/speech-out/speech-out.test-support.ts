// Runs in an open page beside the app's own script, over a link of its own, and speaks as a call would.
import { takeSettings } from '../../data/settings.ts';
import { startNativePort } from '../../foundation/link/native/native-port.ts';
import { openSocket } from '../../foundation/link/open-socket.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { session } from '../../foundation/link/session.ts';
import { cannotSpeak, speechChannel, speechQueue, unlockSpeech } from './speech-channel.ts';

export interface SpokenSound {
  ms: number;
  level: number;
}

const sounds: SpokenSound[] = [];
const start = AudioBufferSourceNode.prototype.start;
AudioBufferSourceNode.prototype.start = function (...times) {
  const { duration = 0 } = this.buffer ?? {};
  sounds.push({ ms: Math.round(duration * 1000), level: this.buffer?.getChannelData(0)[100] ?? 0 });
  start.apply(this, times);
};

const channel = speechChannel();
const speech = {
  unlockSpeech,
  startNativePort,
  async connect() {
    void rpc.start(openSocket);
    session.value = await rpc.call('session.info');
    takeSettings(await rpc.call('settings.get'));
  },
  /** Resolves when the line is over, with what came out of the speaker for it. */
  async speak(text: string) {
    const spoken = new Promise<void>((resolve) => channel.speak({ text }, resolve));
    await spoken;
    return { sounds: sounds.splice(0), cannotSpeak: cannotSpeak.value, speaking: speechQueue.speaking() };
  },
};
Object.assign(globalThis, { speech });

export type Speech = typeof speech;
