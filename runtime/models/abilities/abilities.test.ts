import { expect, test } from 'vitest';
import type { Ability } from '../../../common/records/ability.ts';
import { routerFor } from '../routing/router.test-support.ts';
import { abilitiesOf, abilitiesReport } from './abilities-report.ts';
import type { AbilityFacts } from './ability-facts.ts';

const small = { id: 'small', label: 'Small', sizeMb: 80 };

test.each<[Partial<AbilityFacts>, Partial<Ability>]>([
  [
    { engine: true, stt: small },
    { id: 'hear-speech', state: 'ready', note: expect.stringContaining('WAV') },
  ],
  [
    { engine: true, sttRecommended: small, sttService: 'Whisper · Groq' },
    { id: 'hear-speech', source: 'Whisper · Groq' },
  ],
  [
    { engine: true, sttRecommended: small, listener: 'Ear' },
    { id: 'hear-speech', state: 'setup', source: 'Ear' },
  ],
  [{ stt: small }, { id: 'hear-speech', state: 'off', note: expect.stringContaining('Small cannot run') }],
  [{ vision: 'Eye' }, { id: 'see-video', state: 'off' }],
  [
    { vision: 'Eye', hostFrames: true, listener: 'Ear' },
    { id: 'see-video', source: 'Eye · frames only – no spoken words yet' },
  ],
  [{ make: { image: 'off' } }, { id: 'make-images', note: 'Turned off in settings.json' }],
])('with %j', (facts, ability) => {
  expect(abilitiesOf({ make: {}, ...facts }).find(({ id }) => id === ability.id)).toMatchObject(ability);
});

test('a model that sees is named with its account, a free one before a key', async () => {
  const { services } = await routerFor({
    models: {
      'claude:opus-2': null,
      'openai:gpt': { caps: { vision: true } },
      'ollama:llama': { caps: { vision: true } },
    },
  });
  expect(abilitiesReport(services).filter(({ id }) => id === 'see-images')).toEqual([
    { id: 'see-images', state: 'ready', source: 'llama · PC' },
  ]);
});
