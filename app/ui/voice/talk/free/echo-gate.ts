/** Who speaks on for so long after the app fell silent is no echo of it, and no cough. */
const judgeMs = 350;
/** The app's last sound is over by then. */
const echoMs = 160;
/** After each false alarm a sound has to last so much longer. */
const patienceMs = 300;

type Verdict = 'hush' | 'person' | 'nobody';

/**
 * Tells whether somebody speaks over the app's voice. The microphone hears that voice too, so at the first sound the app
 * falls silent ("hush"), and a moment later the silence tells.
 */
export class EchoGate {
  #hushedMs?: number;
  #falseAlarms = 0;
  /** How long somebody has spoken without a pause. */
  #soundMs = 0;

  get isJudging(): boolean {
    return this.#hushedMs !== undefined;
  }

  /** Takes how much sound came, and who speaks in it. */
  feed(ms: number, speech?: { silentMs: number }): Verdict | undefined {
    const speaks = speech !== undefined && speech.silentMs <= echoMs;
    this.#soundMs = speaks ? this.#soundMs + ms : 0;
    if (this.#hushedMs === undefined) {
      if (!speaks || this.#soundMs - speech.silentMs < this.#falseAlarms * patienceMs) return undefined;
      this.#hushedMs = 0;
      return 'hush';
    }
    this.#hushedMs += ms;
    if (this.#hushedMs < judgeMs) return undefined;
    this.#hushedMs = undefined;
    if (speaks) return 'person';
    this.#falseAlarms++;
    return 'nobody';
  }

  /** The app has stopped by itself. */
  reset(): void {
    this.#hushedMs = undefined;
    this.#falseAlarms = 0;
    this.#soundMs = 0;
  }
}
