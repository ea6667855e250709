import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../accounts/account.test-support.ts';
import { modelUsesReport } from './model-uses-report.ts';

const live = { kind: 'model', accountId: 'one', name: 'gpt-realtime-2.1' };

test.each([
  ['a key that may be billed', {}, live],
  ['the model that was picked for it', { voice: 'one:my-live' }, { kind: 'model', name: 'my-live', gone: undefined }],
  ['a model of an account that has gone', { voice: 'google:live' }, { kind: 'this-pc', gone: 'google:live' }],
  ['a pick of this PC', { voice: 'local' }, { kind: 'this-pc', gone: undefined }],
  ['a key that may not be billed', { allowPaidFallback: false }, { kind: 'this-pc', gone: undefined }],
])('a call speaks through %s', async (_, routing, expected) => {
  const services = await testServices();
  services.accounts.save(anAccount({ id: 'one' }));
  services.settings.update({ voice: { realtime: 'auto' }, routing: { allowPaidFallback: true, ...routing } });
  const voice = (await modelUsesReport(services)).find(({ use }) => use === 'voice');
  expect(voice).toMatchObject({ state: 'ready', thisPc: true });
  expect({ gone: undefined, ...voice }).toMatchObject(expected);
});
