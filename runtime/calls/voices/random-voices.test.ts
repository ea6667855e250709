import { expect, test, vi } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { connection } from '../log/calls.test-support.ts';
import { pageLeg } from './page-leg.ts';
import { voicedCompany } from './voiced-call.test-support.ts';

const [runs, firstRun] = [Number(process.env.RUNS ?? 15), Number(process.env.FIRST_RUN ?? 1)];
const keys = ['pc', 'phone', 'tablet'];

/**
 * Devices bring up voices of both kinds at the same time, take the call from each other, lose their links and hang up,
 * while providers refuse and hang up, too. `RUNS` plays more of them.
 */
test(
  'whatever becomes of its voices, a call has one at most, on the device that holds it, and none after its end',
  async () => {
    const { services, live, service, chat, mara, ben, seat, timers, socketVoice, lineVoice } = await voicedCompany();
    await socketVoice('google');
    await lineVoice('plan');
    const { log, voices, sessions, talker } = services.calls;
    const sockets = () => live.callers.filter(({ socket }) => socket.readyState < 2);
    const lines = () => service.calls.filter((call) => call.lines.size > 0);

    for (let seed = firstRun; seed < firstRun + runs; seed++) {
      const upTo = randomNumbers(seed);
      const chatId = chat([mara, ben]);
      const links = new Map(keys.map((key) => [key, connection()]));
      const opening = new Set<Promise<unknown>>();
      const steps: string[] = [];
      let callId = '';
      const holds = () => log.holds(callId);

      for (let step = 0; step < 20; step++) {
        const key = keys[upTo(keys.length)]!;
        const { signal } = links.get(key)!;
        const soon = (open: () => Promise<unknown>) => {
          const done = open().catch(() => {});
          opening.add(done);
          void done.then(() => opening.delete(done));
        };
        const moves: Record<string, () => unknown> = {
          start: () => (callId = log.start(chatId, seat(key), signal)),
          move: () => holds() && log.attach(chatId, callId, seat(key), { signal, move: true }),
          line: () => soon(async () => voices.connect(callId, pageLeg(services, callId, seat(key)), 'offer')),
          'own line': () =>
            soon(async () => voices.connect(callId, pageLeg(services, callId, seat(key)), 'offer', ben)),
          renew: () => soon(async () => voices.renew(callId, pageLeg(services, callId, seat(key)), 'offer')),
          socket: () => holds() && soon(() => sessions.open(chatId, seat(key), signal, { callId, move: upTo(2) > 0 })),
          'free voice': () => voices.useTalker(callId),
          'hang up': () => upTo(3) === 0 && log.end(callId, key),
          'lose its link': () => {
            links.get(key)?.close();
            links.set(key, connection());
          },
          'provider refuses': () => {
            service.refuses = upTo(3) === 0 ? { status: 500, error: 'busy' } : undefined;
          },
          'provider hangs up': () => {
            for (const { socket } of sockets()) socket.terminate();
            service.tell({ type: 'session.closed', reason: 'expired' });
          },
          settle: () => Promise.all(opening),
          wait: () => timers.pass(upTo(12) * secondMs),
        };
        const names = Object.keys(moves);
        const name = names[upTo(names.length)]!;
        steps.push(`${key}: ${name}`);
        try {
          await moves[name]?.();
        } catch {
          // It was refused, as it may be.
        }
        if (upTo(3) === 0) await new Promise((done) => setTimeout(done, upTo(8)));
      }
      service.refuses = undefined;
      const told = `seed ${seed}: ${steps.join(', ')}`;
      await Promise.all(opening);
      if (holds()) {
        // What a provider ends, the call hears of a moment later.
        await vi.waitFor(() => {
          const main = voices.main(callId);
          const isFree = main?.transport === 'device-speech';
          const inCall = [...services.calls.live.hub.need(callId).voices.values()];
          const paid = inCall.filter(({ transport }) => transport !== 'device-speech').length;
          expect(sockets().length + lines().length, told).toBe(paid);
          const most = main?.transport === 'webrtc' ? 2 : Number(main !== undefined && !isFree);
          expect(paid, told).toBeLessThanOrEqual(most);
          if (main && !isFree) expect(log.who(main.plan.leg.key), told).toBe(log.holder(callId));
          expect(talker.in(callId) !== undefined, told).toBe(isFree);
        });
        await timers.pass(25 * secondMs);
        if (holds()) expect(voices.main(callId), told).toBeDefined();
        log.end(callId);
      }
      const left = () => [
        voices.main(callId)?.transport,
        talker.in(callId) !== undefined,
        sockets().length,
        lines().length,
      ];
      await vi.waitFor(() => expect(left(), told).toEqual([undefined, false, 0, 0]), 4000);
    }
  },
  runs * 4000,
);
