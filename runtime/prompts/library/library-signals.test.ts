import { createPublicKey, verify } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../machine/encodings.ts';
import { standInSite } from '../../../tests/support/stand-in-site.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { libraryKey } from './library-key.ts';
import { sendLibrarySignal, shareToLibrary } from './library-signals.ts';

test('a rating and a share are signed by one key, which the library can check', async () => {
  const site = await standInSite({ '/v1/projects/made-up/databases/(default)/documents:commit': '{}' });
  const file = join(tempFolder(), 'receiver.json');
  const services = await testServices({}, { OSTREL_FEEDBACK_RECEIVER: file });
  const rate = () => sendLibrarySignal(services, { kind: 'rate', entry: 'pdf', stars: 4 });
  await expect(rate()).rejects.toThrow('Sending to the public library is not set up in this version.');

  const receiver = { publicKey: 'A'.repeat(43), project: 'made-up', apiKey: 'k'.repeat(20), endpoint: site.url };
  writeFileSync(file, JSON.stringify(receiver));
  await Promise.all([rate(), shareToLibrary(services, { kind: 'note', name: 'n', description: 'ä', body: 'b\n' })]);
  const sent = site.requests.map(({ body }) => JSON.parse(body).writes[0].update.fields);
  const [rating, share] = [sent.find(({ t }) => t), sent.find(({ kind }) => kind)];
  expect(Object.keys(rating)).toEqual(['v', 't', 'entry', 'stars', 'pub', 'sig', 'ts']);
  const x = Buffer.from(rating.pub.stringValue, 'base64').toString('base64url');
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x } });
  for (const [{ sig, ts }, lines] of [
    [rating, `rate\npdf\n4\n${sha256Hex('')}`],
    [share, `share\nnote\nn\n${sha256Hex('["ä","b\\n",[]]')}`],
  ]) {
    const text = Buffer.from(`tamsel-library/1\n${lines}\n${ts.integerValue}`);
    expect(verify(null, text, key, Buffer.from(sig.stringValue, 'base64'))).toBe(true);
  }
});

test('a start under a host that cannot open the key does not cost the company its identity', async () => {
  const services = await testServices();
  const { pub } = await libraryKey(services);
  const host = Object.assign(Object.create(services.host), {
    encrypt: async () => Buffer.from('sealed in another way'),
    decrypt: () => Promise.reject(new Error('Another seal.')),
  });
  expect((await libraryKey({ ...services, host })).pub).not.toBe(pub);
  expect((await libraryKey(services)).pub).toBe(pub);
});
