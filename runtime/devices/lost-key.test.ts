import { expect, test } from 'vitest';
import { numberedPc, testDevice } from '../../tests/support/numbered-pc.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { forgetLostIdentity } from '../backup/restore/lost-identity.ts';
import { KvStore } from '../storage/kv-store.ts';
import { askAfterLostKey, keyWasLost } from './lost-key.ts';

test.each([
  ['another PC of theirs', [testDevice('a')], /^Let .* join your other PCs again$/, 'look up the code'],
  ['a colleague’s PC alone', [testDevice('a', { joinedAs: 'colleague' })], /colleagues’ PCs join/, 'Company ID that'],
  ['the company they work for', [testDevice('a', { joinedAs: 'employee' })], /join the company/, 'Ask there for'],
  ['a phone', [testDevice('a', { kind: 'phone' })], /other devices/, 'Phones and browsers'],
])(
  'after a lost key, a person whose PC was linked with %s is told how to link it again',
  async (_, others, title, how) => {
    const { db, devices } = numberedPc('home');
    for (const device of others) devices.upsert(device);
    forgetLostIdentity(db);
    const services = await testServices();
    services.kv.set(...keyWasLost, new KvStore(db).get(...keyWasLost), 1);
    askAfterLostKey(services);
    expect(services.tasks.todos()).toEqual([
      expect.objectContaining({ title: expect.stringMatching(title), notes: expect.stringContaining(how) }),
    ]);
  },
);
