import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { attempt } from '../../common/attempt.ts';
import { humanId } from '../../common/ids.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { callPersonHere } from '../calls/log/call-person.ts';
import { ringPerson } from '../calls/ring/ring-request.ts';
import { Subconscious } from '../memory/companion/subconscious.ts';
import { callAsGuest } from '../tools/guest-call.ts';
import { ownersWords } from '../visibility/whose-words.ts';
import type { AgentWork } from './agent-work.ts';

type Company = Awaited<ReturnType<typeof testTurns>>;

interface Work {
  begin?(): unknown;
  /** For work that only ever begins: whether it does. */
  goesOn(): unknown;
}

/** How each kind of work is begun, and how to see that it goes on. */
const kinds: Record<AgentWork, (company: Company) => Work> = {
  turns: ({ say, chat, ben, attempts }) => ({
    begin: () => say(chat([ben]), 'Begin'),
    goesOn: () => attempts.some(({ signal }) => !signal.aborted),
  }),
  parts: ({ services, ben }) => ({ goesOn: () => services.dispatcher.startsParts(ben) }),
  steps: ({ services, ben }) => ({ goesOn: async () => !(await toolsOf(services, ben)('files.list', {})).isError }),
  guests: ({ services }) => ({
    async goesOn() {
      const request = { name: 'files.list', args: {}, agentId: 'kim' };
      const caller = { kind: 'pc', id: 'laptop', name: 'Laptop' } as const;
      services.settings.update({ security: { mode: 'trust', otherPcs: 'yes' } });
      return !(await callAsGuest(services, request, caller, new AbortController().signal)).isError;
    },
  }),
  rings({ services, chat, ben, ida }) {
    const wanted = { whose: ownersWords, why: 'The van', devices: 'auto', alert: 'sound' } as const;
    return {
      // One rings, and one waits for the end of that ring.
      begin: async () => {
        for (const agentId of [ben, ida])
          await ringPerson(services, { ...wanted, agentId, conversationId: chat([agentId]) });
      },
      goesOn: () => services.calls.rings.ringing(),
    };
  },
  calls({ services, chat, ben, ida }) {
    services.settings.update({ calls: { floor: { mode: 'on' } } });
    const { log, live } = services.calls;
    const room = chat([ben, ida]);
    const seat = { key: 'pc', name: 'This PC', personId: callPersonHere(services) };
    const call = live.hub.need(log.start(room, seat, new AbortController().signal));
    const addressed = vi.spyOn(live.toAgents, 'addressed');
    return {
      async goesOn() {
        live.hub.setRole(call, { agentId: ida, role: 'listening', by: 'person' });
        addressed.mockClear();
        live.hub.floor.step(call, { type: 'bids', bids: [{ agentId: ida, about: 'the date' }] });
        await settled();
        return call.agent(ida)?.role === 'in' || addressed.mock.calls.length > 0;
      },
    };
  },
  companion({ services, ben }) {
    let running: AbortSignal | undefined;
    services.subconscious = new Subconscious(services, {
      runner: ({ signal }) => {
        running = signal;
        return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
      },
    });
    const task = services.tasks.create({
      title: 'Menu',
      assigneeKind: 'agent',
      assigneeId: ben,
      doneWhen: 'It is printed',
      createdBy: humanId,
    });
    return {
      begin: () =>
        void services.subconscious.verify(task, { summary: 'Printed', evidence: [], verification: 'claimed_by_agent' }),
      goesOn: () => running && !running.aborted,
    };
  },
  schedules: ({ services, chat, ben, answers, pass }) => ({
    async goesOn() {
      const room = chat([ben]);
      const line = { kind: 'message', title: 'Hello', payload: { body: 'Hello' } } as const;
      services.scheduler.create({ ...line, ownerId: ben, conversationId: room, spec: { at: services.clock.now() } });
      await pass(minuteMs);
      return answers(room).some(({ kind }) => kind === 'text');
    },
  }),
  moves({ services, ben }) {
    services.pcs.store.upsert(testDevice('laptop'));
    vi.spyOn(services.devices, 'isOnline').mockReturnValue(true);
    return {
      async goesOn() {
        services.agents.update(ben, { deviceId: null });
        await services.sync.moves.handOverAll();
        return services.agents.get(ben)?.deviceId !== undefined;
      },
    };
  },
  commands({ services, ben }) {
    const file = join(services.paths.workspace, 'pids');
    const isAlive = (pid: string) => attempt(() => !/\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))) ?? false;
    const pids = () => (existsSync(file) ? readFileSync(file, 'utf8').trim().split(/\s+/) : []);
    return {
      begin: () =>
        toolsOf(services, ben)('shell.exec', {
          // The second leaves its group and its parent.
          command: `sleep 600 >/dev/null 2>&1 & echo $! > pids; setsid sh -c 'echo $$ >> pids; exec sleep 600' >/dev/null 2>&1 & sleep 0.2`,
        }),
      goesOn: () => pids().some(isAlive),
    };
  },
};

test.each(Object.entries(kinds))('the person’s Stop ends and holds %s until Resume', async (_, kind) => {
  const company = await testTurns();
  const { services } = company;
  const work = kind(company);
  // What is held may refuse, or do nothing.
  const begin = () => (async () => work.begin?.())().catch(() => {});
  const goesOn = async () => {
    await settled();
    return (async () => Boolean(await work.goesOn()))().catch(() => false);
  };
  await begin();
  expect(await goesOn()).toBe(true);
  await services.workStop.stop();
  expect(await goesOn()).toBe(false);
  await begin();
  expect(await goesOn()).toBe(false);
  await services.workStop.resume();
  await begin();
  expect(await goesOn()).toBe(true);
  await services.workStop.stop();
});

test('what an agent left running writes nothing in its name while all work is stopped', async () => {
  const { services, chat, ben, answers } = await testTurns();
  const room = chat([ben]);
  const write = () => callMethod(services, 'messages.send', { conversationId: room, body: 'Done' }, callers.agent(ben));
  await services.workStop.stop();
  await expect(write()).rejects.toThrow('All agent work was stopped by the person.');
  await services.workStop.resume();
  await write();
  expect(answers(room)).toMatchObject([{ body: 'Done' }]);
});
