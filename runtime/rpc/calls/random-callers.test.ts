import { expect, test } from 'vitest';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { pairPhone } from '../../../tests/support/test-server.ts';
import { Calls } from '../../calls/calls.ts';

const [runs, firstRun] = [Number(process.env.RUNS ?? 15), Number(process.env.FIRST_RUN ?? 1)];

/**
 * The person's devices call, answer, move, hang up and lose their links at random, while agents ring, come and go and
 * the runtime is killed. `RUNS` plays more of them.
 */
test(
  'whatever is asked in whatever order, a chat has one call, and nothing is left open',
  async () => {
    const { services, chat, mara, ben, ida } = await testCompany();
    pairPhone(services);
    pairPhone(services, 'dev_tablet01');
    const timers = new ManualTimers(services.clock);
    const restart = () => {
      services.calls.stop();
      return new Calls(services, timers).reconcile();
    };
    restart();
    const scopes: Record<string, CallerScope> = {
      pc: callers.window,
      phone: callers.phone,
      tablet: { kind: 'device', deviceId: 'dev_tablet01', secure: true },
    };

    for (let seed = firstRun; seed < firstRun + runs; seed++) {
      const upTo = randomNumbers(seed);
      const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
      const chats = [chat([mara, ben]), chat([mara], { settings: { direct: true } })];
      const links = new Map(Object.keys(scopes).map((key) => [key, new AbortController()]));
      const steps: string[] = [];
      const callIds: string[] = [];
      const records = () =>
        chats.flatMap((id) => services.chats.messages(id, { limit: 500 }).flatMap((line) => callRecordOf(line) ?? []));

      for (let step = 0; step < 40; step++) {
        const [key, conversationId, agentId] = [pick(Object.keys(scopes)), pick(chats), pick([mara, ben, ida])];
        const callId = callIds.length > 0 ? pick(callIds.slice(-3)) : 'call_none';
        const ask = (method: string, params: object) =>
          callMethod(services, method, params, scopes[key], { signal: links.get(key)!.signal });
        const tool = (name: string, args: object) =>
          toolsOf(services, agentId, { conversationId })(name, args as Record<string, never>);
        const moves: Record<string, () => unknown> = {
          call: () => ask('calls.start', { conversationId }),
          join: () => ask('calls.start', { conversationId, callId, join: true }),
          take: () => ask('calls.start', { conversationId, callId, takeover: true }),
          pick: () => ask('calls.start', { conversationId, scope: { kind: 'pick', members: [ben] } }),
          speak: () =>
            ask('messages.send', {
              conversationId,
              body: 'Hi.',
              speech: { source: 'endpoint', live: true, call: callId },
            }),
          end: () => ask('calls.end', { callId }),
          decline: () => ask('calls.decline', { callId }),
          role: () => ask('calls.role', { callId, agentId, role: pick(['in', 'listening', 'out']) }),
          stop: () => ask('calls.stop', { callId }),
          ring: () => tool('chat.call', { to: 'human', why: 'The door' }),
          ringHere: () => tool('chat.call', { why: 'The door' }),
          leave: () => tool('call.leave', { to: 'out' }),
          'lose its link': () => {
            links.get(key)!.abort();
            links.set(key, new AbortController());
          },
          wait: () => timers.pass(upTo(25) * secondMs),
          kill: () => upTo(4) === 0 && restart(),
        };
        const name = pick(Object.keys(moves));
        steps.push(`${key} ${name}`);
        try {
          await moves[name]?.();
        } catch (error) {
          if (!(error instanceof OstrelError)) throw error;
        }
        callIds.push(
          ...services.calls.rings.live().flatMap((call) => (callIds.includes(call.callId) ? [] : call.callId)),
        );

        const listed = services.calls.rings.live().map((call) => call.conversationId);
        const held = services.calls.log.running().map((call) => call.callId);
        const live = services.calls.live.hub.all().map(({ id }) => id);
        const about = `seed ${seed}: ${steps.join(', ')}`;
        expect(new Set(listed).size, about).toBe(listed.length);
        expect(live.toSorted(), about).toEqual(held.toSorted());
      }

      for (const link of links.values()) link.abort();
      // Rings that waited come one after the other.
      for (let minute = 0; minute < 10; minute++) await timers.pass(minuteMs);
      const open = records().filter(({ endedAt }) => endedAt === undefined);
      const about = `seed ${seed}: ${steps.join(', ')}`;
      expect([open, services.calls.rings.live(), services.calls.log.rows.leftOpen()], about).toEqual([[], [], []]);
    }
    expect(restart()).toBe(0);
  },
  60_000 + runs * 1000,
);
