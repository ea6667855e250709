import { deferred } from '../../../common/deferred.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { PageTake } from './page-take.ts';

export const noMicrophone = 'No microphone.';

interface Panel {
  /** Has the take heard, and its words put behind what is typed. */
  hear(take: number): Promise<void>;
  /** Its words are no longer wanted. */
  unhear(): void;
  say(note: string): void;
  changed(): void;
}

/** Takes whose words are still to come, in the order in which they were said. */
const newRound = () => ({
  queue: new SerialQueue(),
  takes: 0,
  last: Promise.resolve(true),
  isWanted: true,
  cancelled: deferred<false>(),
});
type Round = ReturnType<typeof newRound>;

/** What the person says into the open panel. */
export class Dictation {
  #round = newRound();
  #take?: PageTake;
  /** Opening a microphone takes a moment, in which the person may think better of it. */
  #opening = false;

  constructor(private readonly panel: Panel) {}

  get isRecording(): boolean {
    return this.#take !== undefined;
  }

  get isHeard(): boolean {
    return this.#round.takes > 0;
  }

  async start(): Promise<void> {
    if (this.#opening) return;
    this.#opening = true;
    const take = await PageTake.open(() => void this.end()).catch(() => undefined);
    const isWanted = this.#opening;
    this.#opening = false;
    if (!isWanted) return take?.drop();
    this.#take = take;
    if (take) this.panel.changed();
    else this.panel.say(noMicrophone);
  }

  /** Resolves when all words are in the field, or with false when they were cancelled. */
  end(): Promise<boolean> {
    this.#opening = false;
    const take = this.#take;
    this.#take = undefined;
    const round = this.#round;
    if (take) {
      round.takes++;
      // At once, for the others may take long.
      const finished = take.finish();
      round.last = round.queue.run(async () => this.#hear(take, await finished, round));
      this.panel.changed();
    }
    return Promise.race([round.last, round.cancelled.promise]);
  }

  /** False when nothing was recorded or about to be heard. */
  cancel(): boolean {
    const [wasOpening, take, isHeard] = [this.#opening, this.#take, this.isHeard];
    this.#opening = false;
    this.#take = undefined;
    take?.drop();
    if (isHeard) {
      this.#round.isWanted = false;
      this.#round.cancelled.resolve(false);
      this.#round = newRound();
      this.panel.unhear();
    }
    this.panel.changed();
    return wasOpening || take !== undefined || isHeard;
  }

  async #hear(take: PageTake, isWhole: boolean, round: Round): Promise<boolean> {
    if (round.isWanted) await this.panel.hear(take.number);
    else take.drop();
    round.takes--;
    this.panel.changed();
    if (round.isWanted && !isWhole) this.panel.say('The end of the recording is missing. Say it again.');
    return round.isWanted;
  }
}
