import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { NativeHearing } from './native-hearing.ts';

const wav = new Blob(['sound'], { type: 'audio/wav; codecs=1' });

test.each<[what: string, recording: Blob, answer: JsonObject | undefined, heard: string | undefined]>([
  ['a recording', wav, { text: ' Good morning ' }, 'Good morning'],
  ['one that the phone cannot make out', wav, { text: 'half', error: 'busy' }, undefined],
  ['one that cannot be sent', wav, undefined, undefined],
  ['another format', new Blob(['sound'], { type: 'audio/webm' }), { text: 'never asked' }, undefined],
  ['nothing', new Blob([], { type: 'audio/wav' }), { text: 'never asked' }, undefined],
])('the phone hears %s', async (_, recording, answer, heard) => {
  const handlers = new Set<(message: JsonObject) => void>();
  const hearing = new NativeHearing({
    can: (feature) => feature === 'hear',
    send({ id, data }) {
      for (const handle of [...handlers]) {
        handle({ id: 'another', text: 'Not this one' });
        if (answer && data === btoa('sound')) handle({ id, ...answer });
      }
      return answer !== undefined;
    },
    on(_kind, handler) {
      handlers.add(handler);
      return () => handlers.delete(handler);
    },
  });
  expect([await hearing.hear(recording, 'en'), handlers.size]).toEqual([heard, 0]);
});
