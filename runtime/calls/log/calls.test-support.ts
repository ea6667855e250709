import { expect, onTestFinished, vi } from 'vitest';
import type { CallRecord } from '../../../common/records/call.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import type { TestPc } from '../../sync/kinds/two-pcs.test-support.ts';
import type { CallSeat } from '../call-seat.ts';
import { Calls } from '../calls.ts';
import { callPersonHere } from './call-person.ts';
import type { CallRow } from './call-rows.ts';

/** The calls of a PC, whose devices come and go as the test says. */
export function callsOn(services: TestPc) {
  const timers = new ManualTimers(services.clock);
  services.calls.stop();
  const { log: calls } = new Calls(services, timers);
  onTestFinished(() => services.calls.stop());
  const told: string[] = [];
  calls.onStart(() => told.push('began'));
  calls.onEnd((_chat, _call, ended) => told.push(ended ? 'ended' : 'goes on elsewhere'));
  return {
    calls,
    timers,
    /** What listeners were told. */
    told,
    seat: (key: string, personId = callPersonHere(services)): CallSeat => ({ key, name: `the ${key}`, personId }),
  };
}

export async function callingCompany() {
  const company = await testCompany();
  return { ...company, ...callsOn(company.services), chatId: company.chat([company.mara]) };
}

/** The colleague's PC is on. */
export function reachPcOf({ pcs, devices }: Services, personId: string): void {
  pcs.store.upsert(testDevice('anns', { status: 'online', personId, user: 2 }));
  vi.spyOn(devices, 'isOnline').mockReturnValue(true);
}

/** Another PC of the call has written its record so. */
export function writeElsewhere(
  services: Services,
  { row, record }: Pick<CallRow, 'row' | 'record'>,
  change: (record: CallRecord) => CallRecord,
): void {
  const line = { ...row, meta: { ...row.meta, call: change(record) } };
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}

/** The runtime is killed: whatever its calls would write on their way out is not written. */
export function killCalls({ db, calls }: Services): void {
  const killed = new Error('killed');
  const end = () =>
    db.tx(() => {
      calls.stop();
      throw killed;
    });
  expect(end).toThrow(killed);
}

export function connection() {
  const link = new AbortController();
  return { signal: link.signal, close: () => link.abort() };
}

/** Who is in the call, the holder first, or that nobody is. */
export function inCall({ participant, holderOut, joined = [], endedAt }: CallRecord): string {
  const holder = holderOut ? '–' : participant;
  const devices = [holder, ...joined.map((device) => device.participant)].join(' ').replaceAll('device:', '');
  return endedAt === undefined ? devices : 'ended';
}
