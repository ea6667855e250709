import { randomNumbers } from '../../../../tests/support/random-numbers.ts';

export const agents = ['ann', 'ben', 'cleo', 'dan'] as const;
export type Agent = (typeof agents)[number];

/** How everybody else behaves after a sentence. */
export interface Mood {
  /** The switchboard's model. */
  gate: { ms: number; fails: boolean; live: boolean; bids: Agent[] };
  /** The addressed agents' own work. */
  turn: { ms: number; fails: boolean };
  /** From the end of the sound. */
  wordsMs: number;
  replyMs: number;
  answerMs: number;
}

export type SpokenStep = { waitMs: number; ms: number } & (
  | { kind: 'says'; to: Agent[] | 'everyone'; mood: Mood }
  | { kind: 'coughs' | 'stops' }
);

export type Step = SpokenStep | ({ waitMs: number } & SilentStep);

type SilentStep =
  { kind: 'role'; agent: Agent; role: 'in' | 'listening' | 'out' } | { kind: 'voiceFails' | 'stopButton' };

/** What happens in one call, the same for the same number. */
export function randomScript(seed: number): Step[] {
  const below = randomNumbers(seed * 7919);
  const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)] as Item;
  const chance = (percent: number) => below(100) < percent;
  const some = (from: readonly Agent[]) => from.filter(() => chance(30)).slice(0, 2);

  const mood = (): Mood => ({
    gate: { ms: pick([300, 900, 2500, 6000]), fails: chance(15), live: chance(85), bids: some(agents.slice(1)) },
    turn: { ms: pick([700, 2500, 6000, 14_000, 24_000]), fails: chance(10) },
    wordsMs: pick([100, 300, 1200]),
    replyMs: pick([250, 700, 1500, 3500]),
    answerMs: pick([700, 2000, 4000, 12_000]),
  });

  const step = (): Step => {
    const waitMs = pick([300, 1500, 4000, 9000, 15_000]);
    const what = below(100);
    if (what < 50) return { waitMs, kind: 'says', ms: pick([900, 3000, 8000, 25_000]), to: some(agents), mood: mood() };
    if (what < 57) return { waitMs, kind: 'says', ms: 1500, to: 'everyone', mood: mood() };
    if (what < 71) return { waitMs, kind: 'coughs', ms: 250 };
    if (what < 84) return { waitMs, kind: 'stops', ms: 600 };
    if (what < 94)
      return { waitMs, kind: 'role', agent: pick(agents.slice(1)), role: pick(['in', 'listening', 'out']) };
    return { waitMs, kind: pick(['voiceFails', 'stopButton']) };
  };
  return Array.from({ length: 2 + below(7) }, step);
}
