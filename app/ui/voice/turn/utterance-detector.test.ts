import { expect, test } from 'vitest';
import type { TurnModels } from './turn-models.ts';
import { UtteranceDetector } from './utterance-detector.ts';

const frame = (level: number, sample: (at: number) => number) =>
  Float32Array.from({ length: 512 }, (_, at) => level * sample(at));
const vowel = (at: number) => Math.sin((2 * Math.PI * at) / 80) + Math.sin((2 * Math.PI * at) / 40);
/** Of the same loudness at every frequency, and in every run. */
let seed = 1;
const noise = () => {
  seed = (seed * 48_271) % 2_147_483_647;
  return (2 * seed) / 2_147_483_647 - 1;
};
const frames = {
  s: () => frame(0.1, vowel),
  n: () => frame(0.1, noise),
  _: () => frame(0, vowel),
};

/** Feeds a frame for each letter (speech, noise, silence), and gives the edges with the number of their frame. */
async function edges(sound: string, detector: UtteranceDetector): Promise<string[]> {
  const heard: string[] = [];
  for (const [at, letter] of [...sound].entries()) {
    const edge = detector.feed(frames[letter as keyof typeof frames]());
    if (edge) heard.push(`${edge} ${at + 1}`);
    // The models answer before the next frame comes.
    await new Promise((resolve) => setTimeout(resolve));
  }
  return heard;
}

const finishes = (rating: number): TurnModels => ({ finished: async () => rating });

test.each<[what: string, sound: string, models: TurnModels | undefined, expected: string[]]>([
  ['two frames of speech are a click', `ss${'_'.repeat(9)}`, undefined, []],
  ['three of four frames open an utterance', `s_ss${'_'.repeat(9)}`, undefined, ['start 4']],
  ['loud noise is no speech', 'n'.repeat(40), undefined, []],
  ['silence of 1.1 s ends a turn', `sss${'_'.repeat(60)}`, undefined, ['start 3', 'end 38']],
  ['a finished turn ends at once', `sss${'_'.repeat(60)}`, finishes(0.9), ['start 3', 'end 12']],
  ['an unfinished one after 3.25 s', `sss${'_'.repeat(120)}`, finishes(0.2), ['start 3', 'end 105']],
  [
    'endless speech is cut after 2 minutes',
    's'.repeat(3760),
    { speech: async () => 1 },
    ['start 4', 'end 3754', 'start 3757'],
  ],
])('%s', async (_, sound, models, expected) => {
  expect(await edges(sound, new UtteranceDetector({ models }))).toEqual(expected);
});

test('models that fail are reported once each, and the loudness decides from then on', async () => {
  const failures: unknown[] = [];
  const fail = (why: string) => () => Promise.reject(why);
  const models = { speech: fail('speech'), finished: fail('finished') };
  const detector = new UtteranceDetector({ models, onModelError: (error) => failures.push(error) });
  expect(await edges(`sss${'_'.repeat(60)}`, detector)).toEqual(['start 3', 'end 38']);
  expect(failures).toEqual(['speech', 'finished']);
});

test('a model that is slower than speech is given up, and what it says after a reset is lost', async () => {
  const failures: unknown[] = [];
  const answers: ((rating: number) => void)[] = [];
  const models = { speech: () => new Promise<number>((resolve) => answers.push(resolve)) };
  const detector = new UtteranceDetector({ models, onModelError: (error) => failures.push(error) });
  await edges('ssss', detector);
  detector.reset();
  await edges('_'.repeat(40), detector);
  answers.shift()?.(1);
  expect(await edges('____', detector)).toEqual([]);
  expect([detector.speaking, failures]).toEqual([
    false,
    [new Error('The voice activity model is slower than real time.')],
  ]);
});
