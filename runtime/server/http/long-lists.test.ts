import { on, once } from 'node:events';
import { gunzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { newSecret, PageProof } from '../../../app/ui/foundation/link/page-proof.ts';
import { longList, method } from '../../../common/methods/method.ts';
import { pairPhone, testServer } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { ProvenKey } from '../../storage/devices/token-rows.ts';
import { portsFromElsewhere } from './elsewhere.test-support.ts';

const rows = Array.from({ length: 20_000 }, (_, n) => ({ id: `row ${n}` }));

test('only a long list goes compressed, only to a page elsewhere that reads it, and nothing overtakes it', async () => {
  const services = await testServices();
  services.settings.update({ pwa: { bind: 'lan' } });
  const { port, registry } = await testServer(services);
  const { lan } = await portsFromElsewhere(port);
  pairPhone(services);
  const probes = { 'probe.list': longList<{ id: string }>(), 'probe.other': method<{ id: string }[]>() };
  for (const [name, contract] of Object.entries(probes)) {
    const { schema: params, isLongList } = contract.takes('A probe.');
    registry.add(name, { agent: 'open', params, isLongList }, () => rows);
  }

  /** Asks for the rows and at once for something small, and gives whether the rows came compressed. */
  const isCompressed = async (via: number, name: string, hello: object) => {
    const proof = await PageProof.begin(newSecret());
    services.pwa.addKey(new ProvenKey(proof.greeting.key), { kind: 'device', deviceId: 'dev_phone001' }, 'Phone');
    const socket = new WebSocket(`ws://127.0.0.1:${via}/ws`);
    onTestFinished(() => socket.terminate());
    const frames = on(socket, 'message');
    const next = async (): Promise<Buffer> => (await frames.next()).value[0];
    await once(socket, 'open');
    socket.send(JSON.stringify(proof.greeting));
    const { line } = (await proof.judge(JSON.parse(String(await next()))))!;
    socket.send(line.seal(JSON.stringify({ client: 'pwa', ...hello })));
    expect(line.open(await next())).toBe('{"open":false}');

    for (const [id, asked] of [name, 'session.info'].entries())
      socket.send(line.seal(JSON.stringify({ id, method: asked })));
    const [first, second] = [Buffer.from(line.openBytes(await next())!), line.open(await next())];
    const isGzip = first[0] === 0x1f;
    expect(JSON.parse(String(isGzip ? gunzipSync(first) : first))).toEqual({ id: 0, result: rows });
    expect(JSON.parse(second!)).toMatchObject({ id: 1, result: { kind: 'device' } });
    return isGzip;
  };
  expect(await isCompressed(lan, 'probe.list', { gzip: true })).toBe(true);
  expect(await isCompressed(lan, 'probe.other', { gzip: true })).toBe(false);
  expect(await isCompressed(lan, 'probe.list', {})).toBe(false);
  expect(await isCompressed(port, 'probe.list', { gzip: true })).toBe(false);
});
