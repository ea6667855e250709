import { expect, test } from 'vitest';
import type { CallRecord } from '../../../common/records/call.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { SignalRoad } from './call-peers.ts';

test('a flood of signals keeps nobody else’s away, whoever passes them on', async () => {
  const { pcs, bus, devices } = await testServices();
  const company = testDevice('home', { status: 'online' });
  const self = pcs.self()?.id ?? '';
  const road = new SignalRoad({
    pcs: Object.assign(pcs, { ofCompany: () => [company] }),
    bus,
    devices,
    clock: new ManualClock(),
  });
  const heard: string[] = [];
  bus.on('calls.signal', ({ from }) => heard.push(from));
  const record = { id: 'call_1', pc: company.id } as CallRecord;
  const say = (from: string) => {
    const about = { conversationId: 'chat', callId: record.id, to: `${self}/device:pc`, data: { op: 'hello' } };
    return road.take(record, { ...about, from: `${from}/device:pc` }, company.id);
  };
  for (let at = 0; at < 300; at++) say('anns');
  expect(() => say('anns')).toThrow('Too many call signals');
  say('cleos');
  expect(heard.slice(299)).toEqual(['anns/device:pc', 'cleos/device:pc']);
});
