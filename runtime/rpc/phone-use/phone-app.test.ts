import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../machine/encodings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { StaticUi } from '../../server/http/static/static-ui.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';

const phone = callers.phone;
const entry = { id: 'log_1', at: '2026-12-28T10:00:00Z', event: 'link lost', fields: { tries: 3 } };

async function withPhone() {
  const services = await testServices();
  services.pcs.store.upsert(testDevice(phone.deviceId, { kind: 'phone' }));
  return services;
}

test('a phone that forgets the company is answered before it is out', async () => {
  const services = await withPhone();
  const steps: unknown[] = [];
  services.bus.on('device.upserted', ({ status }) => steps.push(status));
  const extras = { network: { island: { remove: async (ids: string[]) => steps.push(ids) } } } as unknown as RpcExtras;
  const replyNow = (result: unknown) => steps.push(result);
  await callMethod(services, 'phone.forget', {}, phone, { extras, replyNow });
  expect(steps).toEqual([{ ok: true }, 'revoked', [phone.deviceId]]);
  await expect(callMethod(services, 'phone.pcs', {}, phone)).rejects.toThrow('Only the phone app itself');
});

test.each([
  [{ fields: Object.fromEntries(Array.from({ length: 33 }, (_, at) => [`f${at}`, 1])) }, 'at most 32 entries'],
  [{ fields: { 'a\nERROR forged': 1 } }, 'on one line'],
  [{ fields: { a: {} } }, 'a string, number or boolean'],
])('what a phone logs is bounded', async (more, problem) => {
  const services = await withPhone();
  await expect(callMethod(services, 'phone.log', { ...entry, ...more }, phone)).rejects.toThrow(problem);
  await expect(callMethod(services, 'phone.log', entry, phone)).resolves.toEqual({ ok: true });
});

test('a phone fetches the files of the app, and nothing beside them', async () => {
  const services = await withPhone();
  const root = join(tempFolder(), 'ui');
  writeFiles(root, { 'chunks/a.js': 'chunks/a.js', '.env': 'KEY', '../secret': 'secret' });
  const extras = { ui: new StaticUi(root) } as RpcExtras;
  const call = (name: 'phone.ui' | 'phone.uiPiece', params = {}) =>
    callMethod(services, name, params, callers.colleague('per_ann00000'), { extras });
  expect(await call('phone.ui')).toEqual({ files: { 'chunks/a.js': sha256Hex('chunks/a.js') } });
  expect(await call('phone.uiPiece', { path: 'chunks/a.js', offset: 99 })).toEqual({ data: '', size: 11 });
  for (const path of ['../secret', '.env', 'chunks', '%2e%2e/secret'])
    await expect(call('phone.uiPiece', { path, offset: 0 })).rejects.toThrow('No such interface file.');
});
