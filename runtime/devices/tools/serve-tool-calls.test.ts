import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import type { GateCapability } from '../../../common/security/security-settings.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { playedDesktop } from '../../computer/played-screen.test-support.ts';
import { serveToolCalls } from '../../rpc/devices/serve-tool-calls.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { resultText, type ToolCallResult } from '../../tools/tool-result.ts';

type Serve = (params: unknown, deviceId: string, signal: AbortSignal) => Promise<ToolCallResult>;

test.each<[string, GateCapability[] | undefined, string[] | undefined]>([
  ['laptop', ['commands'], undefined],
  ['laptop', undefined, ['otherPcs', 'commands']],
  ['laptop', ['read'], ['commands']],
  ['anns', ['commands'], ['otherPcs', 'commands']],
])('a command from %s, where the person is said to have allowed %j, asks here for %j', async (pc, said, needs) => {
  let serve: Serve | undefined;
  const { services } = await testCompany({
    devices: { register: (_: string, handler: Serve) => void (serve = handler) } as never,
  });
  services.pcs.store.upsert(testDevice('laptop'));
  services.pcs.store.upsert(testDevice('anns', { joinedAs: 'colleague' }));
  services.settings.update({ security: { mode: 'secure', otherPcs: 'ask' } });
  serveToolCalls(services);
  const call = { name: 'shell.exec', args: { command: 'echo hi' }, agentId: 'ben', runId: 'run', said };
  const ran = serve?.(call, pc, new AbortController().signal);
  if (needs) {
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    const { id, capability, more = [] } = services.security.requests()[0]!;
    expect([capability, ...more.map((need) => need.capability)]).toEqual(needs);
    services.security.answer(id, 'once');
  }
  expect(resultText((await ran)!)).toContain('hi');
  expect(services.security.requests()).toEqual([]);
});

test('a page that would send or pay here is held back as on the PC where the agent works', async () => {
  let serve: Serve | undefined;
  const { services } = await testCompany({
    devices: { register: (_: string, handler: Serve) => void (serve = handler) } as never,
  });
  services.pcs.store.upsert(testDevice('laptop'));
  services.settings.update({ security: { mode: 'trust', message: 'yes', money: 'yes' } });
  serveToolCalls(services);
  const found: unknown[] = [];
  services.tools.register(
    defineTool({
      name: 'probe.click',
      description: 'Clicks.',
      fields: {},
      category: 'write_system',
      does: 'sends',
      shows: 'inside',
      remote: true,
      needs: {},
      describe: () => reversibleEffect('Click'),
      run: (_, { agent, runId }) => {
        const levelOf = (capability: GateCapability) =>
          services.security.check({ agentId: agent.id, runId, capability });
        found.push([levelOf('message'), levelOf('money'), levelOf('publish')]);
      },
    }),
  );
  for (const held of [{ message: 'ask', money: 'closed', publish: 'open' }, undefined]) {
    await serve?.({ name: 'probe.click', agentId: 'ben', runId: 'run', held }, 'laptop', new AbortController().signal);
  }
  expect(found).toEqual([
    ['ask', 'closed', 'open'],
    ['open', 'open', 'open'],
  ]);
});

test('an agent of another PC that Stop has kept from this screen is woken in its chat by Resume', async () => {
  let serve: Serve | undefined;
  const { services, mara, chat } = await testCompany({
    devices: { register: (_: string, handler: Serve) => void (serve = handler) } as never,
  });
  services.pcs.store.upsert(testDevice('laptop'));
  services.pcs.store.upsert(testDevice('anns', { joinedAs: 'colleague' }));
  serveToolCalls(services);
  playedDesktop(services, 'gedit', []);
  services.computer.activity.stop();
  const conversationId = chat([mara]);
  const call = { name: 'computer.windows', agentId: mara, runId: 'run', conversationId };
  const halted = async (pc: string) => {
    const result = await serve?.(call, pc, new AbortController().signal);
    expect(resultText(result!)).toContain('Stopped by the person');
    services.computer.resume();
    services.computer.activity.stop();
    return services.wakes.waiting([mara]).map((wake) => wake.conversationId);
  };
  expect(await halted('anns')).toEqual([]);
  expect(await halted('laptop')).toEqual([conversationId]);
});

test('the stop of all agent work ends what agents of other PCs do here, and they begin nothing until it is lifted', async () => {
  let serve: Serve | undefined;
  const { services } = await testCompany({
    devices: { register: (_: string, handler: Serve) => void (serve = handler), isOnline: () => false } as never,
  });
  services.pcs.store.upsert(testDevice('laptop'));
  services.settings.update({ security: { mode: 'trust', otherPcs: 'yes' } });
  serveToolCalls(services);
  const run = async (command: string) => {
    const call = { name: 'shell.exec', args: { command }, agentId: 'ben', runId: 'run' };
    return resultText((await serve?.(call, 'laptop', new AbortController().signal))!);
  };
  const begun = join(tempFolder(), 'begun');
  const running = run(`echo > "${begun}"; sleep 20; echo through`).catch(String);
  await expect.poll(() => existsSync(begun), { timeout: 10_000 }).toBe(true);
  await services.workStop.stop();
  expect(await running).not.toContain('through');
  await expect(run('echo hi')).rejects.toThrow('was stopped by the person');
  services.workStop.resume();
  expect(await run('echo hi')).toContain('hi');
});

test('a turn that is stopped ends its step on another PC, and the question about it there', async () => {
  let serve: Serve | undefined;
  const { services: there } = await testCompany({
    devices: { register: (_: string, handler: Serve) => void (serve = handler) } as never,
  });
  there.pcs.store.upsert(testDevice('laptop'));
  there.settings.update({ security: { mode: 'secure' } });
  serveToolCalls(there);
  const { services, mara } = await testCompany({
    devices: { call: async (_, __, params, { signal } = {}) => serve?.(params, 'laptop', signal!) },
  });
  services.pcs.store.upsert(testDevice('attic'));
  services.db.run("UPDATE devices SET n = 9 WHERE id = 'attic'");
  const turn = new AbortController();
  const call = toolsOf(services, mara, { signal: turn.signal });
  const ran = call('shell.exec', { command: 'echo hi', device: 9 });
  await expect.poll(() => there.security.requests()).toHaveLength(1);
  turn.abort(new OstrelError('cancelled', 'Stopped.', { details: { stopKind: 'human' } }));
  expect(await ran).toMatchObject({ isError: true });
  await expect.poll(() => there.security.requests()).toEqual([]);
});
