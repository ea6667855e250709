import { expect, test, vi } from 'vitest';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { callsOn } from '../../calls/log/calls.test-support.ts';
import { twoOpenPcs } from '../../sync/kinds/tables/two-open-pcs.test-support.ts';

const [runs, firstRun] = [Number(process.env.RUNS ?? 5), Number(process.env.FIRST_RUN ?? 1)];

/** As in `random-callers.test.ts`, but on two PCs that now and then have yet to hear what happened on the other. */
test(
  'two PCs of the person agree on their calls, whatever is asked of either',
  async () => {
    const { home, laptop, meet } = await twoOpenPcs();
    const pcs = [home, laptop];
    for (const { devices } of pcs) vi.spyOn(devices, 'isOnline').mockReturnValue(true);
    const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
    const timers = pcs.map((pc) => callsOn(pc).timers);
    const pass = async (ms: number) => {
      for (const one of timers) await one.pass(ms);
    };

    for (let seed = firstRun; seed < firstRun + runs; seed++) {
      const upTo = randomNumbers(seed);
      const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
      const conversationId = home.chats.create({ title: `Launch ${seed}`, agentIds: [mara], createdBy: humanId }).id;
      await meet();
      const links = pcs.map(() => new AbortController());
      const steps: string[] = [];
      const records = (pc: (typeof pcs)[number]) =>
        pc.chats.messages(conversationId, { limit: 500 }).flatMap((line) => callRecordOf(line) ?? []);

      for (let step = 0; step < 25; step++) {
        const at = upTo(2);
        const pc = pcs[at]!;
        const callId = records(pc).at(-1)?.id ?? 'call_none';
        const ask = (method: string, params: object) =>
          callMethod(pc, method, params, undefined, { signal: links[at]!.signal });
        const moves: Record<string, () => unknown> = {
          call: () => ask('calls.start', { conversationId }),
          join: () => ask('calls.start', { conversationId, callId, join: true }),
          take: () => ask('calls.start', { conversationId, callId, takeover: true }),
          end: () => ask('calls.end', { callId }),
          decline: () => ask('calls.decline', { callId }),
          ring: () => toolsOf(home, mara, { conversationId })('chat.call', { to: 'human', why: 'The door' }),
          'lose its link': () => {
            links[at]!.abort();
            links[at] = new AbortController();
          },
          wait: () => pass(upTo(25) * secondMs),
        };
        const name = pick(Object.keys(moves));
        steps.push(`${at} ${name}`);
        try {
          await moves[name]?.();
        } catch (error) {
          if (!(error instanceof OstrelError)) throw error;
        }
        // News travels at once, as a rule.
        if (upTo(4) > 0) await meet();
        else steps.push('(unheard)');
      }
      await meet();
      const about = `seed ${seed}: ${steps.join(', ')}`;
      const listed = pcs.map((pc) =>
        pc.calls.rings
          .live()
          .flatMap((call) => (call.conversationId === conversationId ? `${call.callId} ${call.holder}` : [])),
      );
      expect(listed[0], about).toEqual(listed[1]);
      expect(listed[0]?.length, about).toBeLessThan(2);
      const held = pcs.flatMap((pc) => pc.calls.log.running().map((call) => call.callId));
      expect(new Set(held).size, about).toBe(held.length);

      for (const link of links) link.abort();
      for (let round = 0; round < 6; round++) {
        await pass(minuteMs);
        await meet();
      }
      const open = pcs.map((pc) => records(pc).filter(({ endedAt }) => endedAt === undefined));
      expect([open, pcs.map((pc) => pc.calls.log.rows.leftOpen())], about).toEqual([
        [[], []],
        [[], []],
      ]);
    }
  },
  120_000 + runs * 10_000,
);
