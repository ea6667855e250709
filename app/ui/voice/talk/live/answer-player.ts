import { pcm16ToFloat } from '../../../../../common/sound/pcm.ts';
import { soundLevel } from '../../../../../common/sound/sound-level.ts';
import { meterLevel } from '../../sound/levels.ts';
import { voiceOutputLevels } from './call-levels.ts';
import { soundForOthers } from './voice-sound.ts';

const sampleRate = 24_000;
/** So that the first piece does not begin in the past. */
const leadSeconds = 0.03;

/** Plays a voice whose sound comes in pieces, without gaps, and knows how much of an answer was heard. */
export class AnswerPlayer {
  readonly #playing = new Set<AudioBufferSourceNode>();
  #playAt = 0;
  #answerMs = 0;
  /** Of what still comes of an answer that was cut, nothing is played. */
  #state: 'speaking' | 'done' | 'cut' = 'done';

  constructor(private readonly context: AudioContext) {}

  begin(): void {
    this.#state = 'speaking';
    this.#answerMs = 0;
  }

  done(): void {
    if (this.#state === 'speaking') this.#state = 'done';
  }

  play(pcm: Uint8Array): void {
    const { context } = this;
    const samples = pcm16ToFloat(pcm);
    if (this.#state === 'cut' || samples.length === 0) return;
    const buffer = context.createBuffer(1, samples.length, sampleRate);
    buffer.getChannelData(0).set(samples);
    const piece = new AudioBufferSourceNode(context, { buffer });
    this.#playAt = Math.max(this.#playAt, context.currentTime + leadSeconds);
    const ms = buffer.duration * 1000;
    voiceOutputLevels.queue(meterLevel(soundLevel(samples)), performance.now() + this.#aheadMs(), ms);
    piece.connect(context.destination);
    piece.connect(soundForOthers(context));
    piece.onended = () => this.#playing.delete(piece);
    piece.start(this.#playAt);
    this.#playing.add(piece);
    this.#playAt += buffer.duration;
    this.#answerMs += ms;
  }

  /** Holds the sound back, and later lets it go on where it was. */
  async hush(on: boolean): Promise<void> {
    await (on ? this.context.suspend() : this.context.resume()).catch(() => {});
  }

  /** Gives how much of the answer was heard; nothing when it was over. */
  cut(): number | undefined {
    void this.hush(false);
    if (this.#state !== 'speaking' && this.#playing.size === 0) return undefined;
    const heardMs = Math.max(0, this.#answerMs - this.#aheadMs());
    for (const piece of this.#playing) {
      piece.onended = null;
      piece.stop();
    }
    this.#playing.clear();
    this.#playAt = 0;
    this.#state = 'cut';
    voiceOutputLevels.clear();
    return Math.round(heardMs);
  }

  #aheadMs(): number {
    return Math.max(0, this.#playAt - this.context.currentTime) * 1000;
  }
}
