/** An echo and a cough are over so long after the app fell silent. */
const judgeMs = 350;
/** Who still speaks then is the person. On a busy PC the microphone is late, and lets the echo last longer. */
const sureMs = 550;
/** The app's last sound is over by then. */
const echoMs = 160;
/** After a false alarm, only a longer sound is worth the next silence. */
const wiserMs = 300;

type Verdict = 'hush' | 'person' | 'nobody';

/**
 * Tells whether somebody speaks over the app's voice. The microphone hears that voice too, so at the first sound the app
 * falls silent ("hush"), and a moment later the silence tells.
 */
export class EchoGate {
  /** All times are those of the sound. */
  #now = 0;
  #hushedAt?: number;
  #hadFalseAlarm = false;
  /** How long somebody has spoken without a pause. */
  #soundMs = 0;

  get isJudging(): boolean {
    return this.#hushedAt !== undefined;
  }

  /**
   * Takes how much sound came, who speaks in what was looked at so far, and how much of it still waits for that. `lateMs`:
   * the sound is that old.
   */
  feed(ms: number, speech?: { silentMs: number }, waitingMs = 0, lateMs = 0): Verdict | undefined {
    this.#now += ms;
    const speaks = speech !== undefined && speech.silentMs <= echoMs;
    this.#soundMs = speaks ? this.#soundMs + ms : 0;
    if (this.#hushedAt === undefined) {
      if (!speaks || (this.#hadFalseAlarm && this.#soundMs - speech.silentMs < wiserMs)) return undefined;
      this.#hushedAt = this.#now + lateMs;
      return 'hush';
    }
    const judgedMs = this.#now - waitingMs - this.#hushedAt;
    if (judgedMs < (speaks ? sureMs : judgeMs)) return undefined;
    this.#hushedAt = undefined;
    this.#hadFalseAlarm = !speaks;
    return speaks ? 'person' : 'nobody';
  }

  /** The app has stopped by itself. */
  reset(): void {
    this.#hushedAt = undefined;
    this.#hadFalseAlarm = false;
    this.#soundMs = 0;
  }
}
