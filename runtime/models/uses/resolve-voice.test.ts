import { expect, test } from 'vitest';
import { canary, plantModel, voiceModel, withLocalSpeech } from '../../../tests/support/speech-models.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../accounts/account.test-support.ts';
import { modelUsesReport } from './model-uses-report.ts';

const live = { kind: 'model', accountId: 'one', name: 'gpt-live-1.1' };
/** Its speech models are still to be downloaded. */
const thisPc = { kind: 'this-pc', gone: undefined, state: 'setup' };

test.each([
  ['a key that may be billed', {}, live],
  ['the model that was picked for it', { voice: 'one:my-live' }, { kind: 'model', name: 'my-live', gone: undefined }],
  ['a model of an account that has gone', { voice: 'google:live' }, { ...live, gone: 'google:live' }],
  ['a pick of this PC', { voice: 'local' }, thisPc],
  ['a key that may not be billed', { allowPaidFallback: false }, thisPc],
])('a call speaks through %s', async (_, routing, expected) => {
  const services = await testServices();
  services.accounts.save(anAccount({ id: 'one' }));
  services.settings.update({ voice: { realtime: 'auto' }, routing: { allowPaidFallback: true, ...routing } });
  const voice = (await modelUsesReport(services)).find(({ use }) => use === 'voice');
  const { auto, engines } = services.calls.voices.engines('');
  const next = engines.find(({ id }) => id === auto);
  expect(voice?.kind === 'this-pc' ? 'talker' : voice?.name).toBe(next?.model);
  expect({ gone: undefined, ...voice }).toMatchObject({ state: 'ready', thisPc: true, ...expected });
});

test('nothing on this PC is ready to hear or speak before its model has been downloaded', async () => {
  const services = await testServices();
  withLocalSpeech(services);
  const states = async () =>
    (await modelUsesReport(services)).flatMap(({ use, state }) =>
      ['voice', 'stt', 'tts', 'speech'].includes(use) ? [state] : [],
    );
  expect(await states()).toEqual(['setup', 'setup', 'setup', 'setup']);
  plantModel(services.paths.data, canary);
  plantModel(services.paths.data, voiceModel);
  services.settings.update({ voice: { localStt: canary } });
  expect(await states()).toEqual(['ready', 'ready', 'ready', 'ready']);
});
