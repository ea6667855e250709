import { expect, test, vi } from 'vitest';
import { callParticipants } from '../../../common/calls/call-participants.ts';
import { heldBy } from '../../../common/calls/record-devices.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CallParticipant, CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { callingCompany, connection, inCall, writeElsewhere } from './calls.test-support.ts';
import { joinNoteLine } from './join-note.ts';

const [runs, firstRun] = [Number(process.env.RUNS ?? 40), Number(process.env.FIRST_RUN ?? 1)];
const keys = ['pc', 'phone', 'tablet'];
const elsewhere: CallParticipant[] = [
  { participant: 'device:pc', name: 'the laptop', pc: 'laptop' },
  { participant: 'device:pc', name: "Ann's PC", pc: 'anns' },
];

/**
 * Devices come, speak, go, lose their links and take calls from each other at random; another PC of the person and a
 * colleague's take part too. `RUNS` plays more of them.
 */
test(
  'whatever devices do, a call has one holder, ends once, and not before its last device leaves',
  async () => {
    const company = await callingCompany();
    const { calls, services, seat, timers, told, chat, mara } = company;
    vi.spyOn(services.devices, 'isOnline').mockReturnValue(true);
    vi.spyOn(services.pcs, 'isOwnPc').mockImplementation((pc) => pc === 'laptop');
    const endings = new Map<string, number | undefined>();
    const faults: string[] = [];
    const toldLast = new Map<string, Message>();
    services.bus.on('message.updated', (line) => {
      toldLast.set(line.id, line);
      const { id = '', endedAt } = callRecordOf(line) ?? {};
      if (endings.has(id) && endings.get(id) !== endedAt) faults.push(`${id} ended again, or runs again`);
      if (endedAt !== undefined) endings.set(id, endedAt);
    });

    // As whoever shows the call does.
    calls.onStart((_, callId) => calls.write(callId, (record) => ({ ...record, present: [mara] })));
    calls.onEnd((_, callId) => calls.addToSummary(callId, { in: ['Mara'] }));

    for (let seed = firstRun; seed < firstRun + runs; seed++) {
      const upTo = randomNumbers(seed);
      const chatId = chat([mara]);
      const links = new Map(keys.map((key) => [key, connection()]));
      const steps: string[] = [];
      let callId: string | undefined;
      const record = () => (callId === undefined ? undefined : calls.record(chatId, callId));
      const change = (to: (before: CallRecord) => CallRecord) => {
        const row = callId === undefined ? undefined : calls.row(chatId, callId);
        if (row?.state === 'running') writeElsewhere(services, row, to);
      };

      for (let step = 0; step < 40; step++) {
        const key = keys[upTo(keys.length)]!;
        const device = elsewhere[upTo(2)]!;
        const link = links.get(key)!;
        const moves: Record<string, () => unknown> = {
          start: () => (callId = calls.start(chatId, seat(key), link.signal)),
          speak: () => (callId = calls.start(chatId, seat(key), link.signal, callId)),
          move: () => callId && calls.attach(chatId, callId, seat(key), { signal: link.signal, move: true }),
          leave: () => callId && calls.end(callId, key),
          'lose its link': () => {
            link.close();
            links.set(key, connection());
          },
          wait: () => timers.pass(upTo(12) * secondMs),
          'join elsewhere': () =>
            callId && services.chats.send(joinNoteLine(chatId, { callId, device, left: upTo(2) === 0 })),
          'move elsewhere': () => change((before) => heldBy(before, elsewhere[0]!, services.clock.now())),
          'come back': () =>
            change((before) => (before.joined?.[0] ? heldBy(before, before.joined[0], services.clock.now()) : before)),
        };
        const names = Object.keys(moves);
        const name = names[upTo(names.length)]!;
        steps.push(`${key}: ${name}`);
        try {
          await moves[name]?.();
        } catch (error) {
          // Such as leaving a call that one is not in.
          if (!(error instanceof OstrelError)) throw error;
        }

        const now = record();
        if (!now) continue;
        const who = callParticipants(now).map(({ pc, participant }) => `${pc} ${participant}`);
        const about = `seed ${seed}: ${steps.join(', ')}; in the call: ${inCall(now)}`;
        expect(new Set(who).size, about).toBe(who.length);
        const isHeld = calls.running().some((call) => call.callId === now.id);
        expect(isHeld, about).toBe(now.endedAt === undefined && now.pc === services.pcs.self()?.id);
      }

      for (const link of links.values()) link.close();
      await timers.pass(11 * secondMs);
      for (const device of elsewhere)
        if (callId) services.chats.send(joinNoteLine(chatId, { callId, device, left: true }));
      // One that is held elsewhere ends there.
      change((before) =>
        before.pc === services.pcs.self()?.id ? before : { ...before, endedAt: services.clock.now() },
      );
      const left = calls.running().map((call) => JSON.stringify([callId, calls.record(chatId, call.callId)]));
      const about = `seed ${seed}: ${steps.join(', ')} ${left}`;
      expect([calls.running(), calls.rows.leftOpen(), timers.pending.size, faults], about).toEqual([[], [], 0, []]);
    }
    for (const [id, line] of toldLast) expect(line.meta).toEqual(services.chats.message(id)?.meta);
    const count = (what: string) => told.filter((word) => word === what).length;
    expect(count('ended')).toBeGreaterThan(0);
    expect(count('began')).toBe(count('ended') + count('goes on elsewhere'));
  },
  30_000 + runs * 100,
);
