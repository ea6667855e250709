// Runs in an open page beside the app's own script, over a link of its own, and talks as a call's buttons would.
import { soundLevel } from '../../../../../common/sound/sound-level.ts';
import { loadAll } from '../../../data/load/load-all.ts';
import { openSocket } from '../../../foundation/link/open-socket.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { cancelDictation, startDictation } from '../../dictation/dictation.ts';
import { voiceConversations } from '../talk-state.ts';
import { startVoiceConversation } from './talk-window.ts';

const ears: { heard?: AnalyserNode; played?: AnalyserNode } = {};

const createSource = AudioContext.prototype.createMediaStreamSource;
AudioContext.prototype.createMediaStreamSource = function (stream) {
  const source = createSource.call(this, stream);
  ears.heard = this.createAnalyser();
  source.connect(ears.heard);
  return source;
};
const start = AudioBufferSourceNode.prototype.start;
AudioBufferSourceNode.prototype.start = function (...times) {
  ears.played = this.context.createAnalyser();
  this.connect(ears.played);
  start.apply(this, times);
};

function levelOf(ear?: AnalyserNode): number {
  const samples = new Float32Array(1024);
  if (ear?.context.state === 'running') ear.getFloatTimeDomainData(samples);
  return soundLevel(samples);
}

const talk = {
  async connect() {
    const loaded = new Promise<void>((resolve) => rpc.onOpen(() => void loadAll().then(resolve)));
    void rpc.start(openSocket);
    await loaded;
  },
  start: startVoiceConversation,
  dictate: startDictation,
  cancel: cancelDictation,
  conversations: () => voiceConversations.value,
  /** What the microphone hears, and the speaker plays. */
  levels: () => ({ heard: levelOf(ears.heard) > 0.02, played: levelOf(ears.played) }),
};
Object.assign(globalThis, { talk });

export type PageTalk = typeof talk;
