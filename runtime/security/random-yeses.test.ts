import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { isOpenTo, type RequestChoice, requestChoices } from '../../common/records/security-request.ts';
import { dayMs, hourMs, secondMs } from '../../common/time/durations.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import type { GateRequest } from './gate/gate-request.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npm run play-long -- runtime/security/random-yeses.test.ts
const [count, first] = [Number(process.env.RUNS ?? 20), Number(process.env.FIRST_RUN ?? 1)];

type Need = Pick<GateRequest, 'capability' | 'fingerprint' | 'tool'>;

interface Yes {
  todoId?: string;
  agentId: string;
  choice: RequestChoice;
  needs: Need[];
  at: number;
}

const tool = { id: 'post', key: 'k', offered: 'o', name: '"Send" of Post' };
const buy: Need = { capability: 'money', fingerprint: 'buy', tool };
const write: Need = { capability: 'message', fingerprint: 'write' };
const list: Need = { capability: 'commands', fingerprint: 'ls' };
const setUp: Need = { capability: 'setup', fingerprint: 'set up' };
const steps = {
  trust: [
    [buy],
    [write],
    [
      { ...buy, fingerprint: 'order' },
      { ...write, fingerprint: 'tell' },
    ],
  ],
  secure: [[write], [list], [setUp, { ...list, fingerprint: 'ls -a' }]],
};

async function playYeses(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const { services, ben, ida, chat } = await danasCompany();
  const { clock, tasks, security, settings, kv, bus } = services;
  const mode = pick(['trust', 'secure'] as const);
  settings.update({ security: { mode, message: 'ask', commands: 'ask', money: 'ask', setup: 'ask' } });
  const chatId = chat([ben, ida]);
  const asked = new Map<string, Need[]>();
  let yeses: Yes[] = [];
  const covers = ({ choice, agentId, needs, at }: Yes, need: Need, by: string) =>
    (choice === 'setting' && needs.some(({ capability }) => capability === need.capability)) ||
    (choice === 'free' && need.tool !== undefined) ||
    (agentId === by && clock.now() - at <= dayMs && needs.some(({ fingerprint }) => fingerprint === need.fingerprint));

  const acts = {
    async steps() {
      const [agentId, needs] = [pick([ben, ida]), pick(steps[mode])];
      const known = { agentId, runId: undefined, summary: 'Post', chatId, signal: AbortSignal.abort() };
      const { ok } = await security.gateAll(needs.map((need) => ({ ...known, ...need })));
      for (const { id } of security.requests()) if (!asked.has(id)) asked.set(id, needs);
      const lasting = yeses.filter(({ choice }) => choice !== 'once');
      const stands = ({ capability, tool }: Need) =>
        lasting.some(
          (yes) =>
            (yes.choice === 'free' && tool) ||
            (yes.choice === 'setting' && yes.needs.length === 1 && yes.needs[0]?.capability === capability),
        );
      if (!ok) return expect(needs.every(stands), `seed ${seed}`).toBe(false);
      const open = needs.filter((need) => !lasting.some((yes) => covers(yes, need, agentId)));
      for (const need of open)
        expect(
          yeses.some((yes) => covers(yes, need, agentId)),
          `seed ${seed}`,
        ).toBe(true);
      // Each of these was for one step.
      const isUsed = (yes: Yes) => yes.choice === 'once' && open.some((need) => covers(yes, need, agentId));
      yeses = yeses.filter((yes) => !isUsed(yes));
    },
    answers() {
      const request = pick(security.requests());
      if (!request) return;
      const choice = pick(requestChoices.filter((one) => isOpenTo(request, one)));
      const stored = kv.get<{ id: string; todoId?: string }[]>('security.approvals', 'pending') ?? [];
      const named = [request, ...(request.more ?? [])].map(({ capability }) => capability);
      const needs = asked.get(request.id)?.filter(({ capability }) => named.some((one) => one === capability)) ?? [];
      const { todoId } = stored.find(({ id }) => id === request.id) ?? {};
      security.answer(request.id, choice);
      if (!['decline', 'spends'].includes(choice))
        yeses.push({ todoId, agentId: request.agentId, choice, needs, at: clock.now() });
    },
    'takes back'() {
      const yes = pick(yeses.filter(({ choice, at }) => choice !== 'once' && clock.now() - at < dayMs));
      if (!yes?.todoId) return;
      tasks.undo(yes.todoId, humanId);
      yeses = yeses.filter((one) => one !== yes);
    },
    // All that is left is what was stored.
    restarts: () => bus.emit('ids.moved', { ids: [] }),
  };
  for (let step = 0; step < 60; step++) {
    clock.advance(pick([secondMs, secondMs, random(10) * hourMs]));
    await acts[pick(['steps', 'steps', 'steps', 'answers', 'answers', 'takes back', 'restarts'] as const)]();
  }
}

test(
  'no step goes through but by a yes that was for it, and holds',
  async () => {
    for (let run = first; run < first + count; run++) await playYeses(run);
  },
  timeForRuns(count),
);
