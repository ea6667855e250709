import type { Clock } from '../../../../common/time/clock.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { type CommandWords, matchCommand } from './match-command.ts';
import { speechTokens } from './speech-tokens.ts';
import { hardStops, StopPhrases } from './stop-phrases.ts';

const pauseMs = 250;
const twiceWithinMs = 3000;

interface CommandNeeds {
  clock: Clock;
  timers: Timers;
  /** The person may change them during a call. */
  words(): CommandWords;
  onHit(command: 'stop' | 'resume'): void;
}

/** Hears the person stop the agents' work, while they still speak, and let it go on. */
export class VoiceCommands {
  #hasFired = false;
  /** When each of the last bare stops was said. */
  #said: number[] = [];
  /** So many of this sentence are among them. */
  #counted = 0;
  #pause: unknown;

  constructor(private readonly needs: CommandNeeds) {}

  get #stops(): StopPhrases {
    return new StopPhrases(this.needs.words().stop);
  }

  partial(text: string): void {
    if (this.#hasFired) return;
    this.close();
    const command = matchCommand(text, this.#stops, [], false);
    if (this.#wasSaidTwice(text) || command === 'stop') this.#fire();
    else if (command === 'first') this.#pause = this.needs.timers.set(() => this.#fire(), pauseMs);
  }

  final(text: string): void {
    this.close();
    const hadFired = this.#hasFired;
    const wasSaidTwice = this.#wasSaidTwice(text);
    this.#counted = 0;
    this.#hasFired = false;
    if (hadFired) return;
    const command = matchCommand(text, this.#stops, this.needs.words().resume, true);
    if (command === 'resume') this.needs.onHit('resume');
    else if (command || wasSaidTwice) {
      this.#fire();
      this.#hasFired = false;
    }
  }

  close(): void {
    this.needs.timers.clear(this.#pause);
  }

  #fire(): void {
    this.close();
    this.#hasFired = true;
    this.#said = [];
    this.needs.onHit('stop');
  }

  #wasSaidTwice(text: string): boolean {
    const now = this.needs.clock.now();
    const tokens = speechTokens(text);
    const { single } = this.#stops;
    const stops = tokens.filter(({ word, mark }, at) => {
      const before = tokens[at - 1];
      const standsApart = !before || mark || before.mark || single.has(before.word);
      return hardStops.has(word) && single.has(word) && standsApart;
    });
    const added = Math.max(0, stops.length - this.#counted);
    this.#counted = Math.max(this.#counted, stops.length);
    this.#said = [...this.#said, ...Array<number>(added).fill(now)].filter((at) => Math.abs(now - at) <= twiceWithinMs);
    return this.#said.length >= 2;
  }
}
