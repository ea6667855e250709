import { expect, test, vi } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { fateOnMembersPc } from '../../common/methods/changing-methods.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { LiveWorkMirror } from '../sync/far/live/live-work-mirror.ts';
import { CompanyOfMembers } from '../sync/members/company-of-members.test-support.ts';
import { agentActivityOf } from '../turns/agent-activity.ts';
import { buildRpcRegistry } from './registrars.ts';

test('on a member’s PC, what is the company’s is never changed there alone, whoever calls', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const { agents, chats, tasks } = home.services;
  const mara = agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chat = chats.create({ title: 'Launch', agentIds: [mara], people: [ann], createdBy: humanId }).id;
  const line = chats.send({ conversationId: chat, authorId: humanId, body: 'Hello' }).id;
  const task = tasks.create({ title: 'Deploy', createdBy: ann, assigneeId: mara, conversationId: chat }).id;
  await company.meet();
  // What is asked of the company fails at once.
  for (const pc of company.pcs) if (pc !== anns) anns.cut(pc);
  const { services } = anns;
  const diarist = services.agents.create({ name: 'Diarist', createdBy: humanId }).id;
  const own = () => services.agents.create({ name: 'Aide', createdBy: humanId }).id;

  const changed = new Set<string>();
  const companys = () =>
    JSON.stringify([
      services.agents.get(mara),
      services.agentCore.texts(mara),
      services.chats.get(chat),
      services.chats.members(chat),
      services.chats.message(line),
      services.tasks.repo.get(task),
    ]);
  let before = companys();
  expect(before).not.toContain('null');
  const registry = buildRpcRegistry();
  const fates = ['never', 'asked', 'held'];
  const methods = registry.methods().filter((name) => fates.includes(fateOnMembersPc(name) ?? ''));
  const deletes = (method: string) => Number(method.endsWith('delete'));
  for (const method of methods.sort((a, b) => deletes(a) - deletes(b)))
    for (const [who, scope] of Object.entries({ ...callers, agent: callers.agent(diarist) })) {
      if (typeof scope === 'function') continue;
      for (const id of [mara, chat, line, task, own()]) {
        const ids = {
          conversation: chat,
          agent: mara,
          successor: mara,
          manager: mara,
          message: line,
          task,
          to: mara,
          id,
        };
        for (const given of argumentsFor({ inputSchema: registry.ruleOf(method)?.params ?? {} }, ids)) {
          await callMethod(services, method, given, scope).catch(() => {});
          const now = companys();
          if (now !== before) changed.add(`${method}, by ${who}`);
          before = now;
        }
      }
    }
  expect([...changed]).toEqual([]);

  // What an agent at work here has itself goes to the company with its end.
  const its = services.tasks.create({ title: 'Test', createdBy: humanId, assigneeId: diarist }).id;
  services.kv.set('sync.origin', `tasks/${its}`, home.id, company.clock.now());
  await callMethod(services, 'tasks.finish', { id: its }, callers.agent(diarist));
  expect(services.tasks.require(its).status).toBe('done');
});

test('a member sees on which PC an agent of the company works for them, and stops it there', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const kim = home.services.agents.create({ name: 'Kim', createdBy: humanId }).id;
  const chat = home.services.chats.create({ title: 'Launch', agentIds: [kim], people: [ann], createdBy: humanId }).id;
  await company.meet();
  const pcs = [home, office, anns];
  const mirrors = pcs.map((pc) => new LiveWorkMirror(pc.services, pc.timers));
  for (const [at, mirror] of mirrors.entries()) for (const pc of pcs) if (pc !== pcs[at]) mirror.linkUp(pc.id);
  agentActivityOf(home.services.bus).set({ runId: 'run', agentId: kim, startedAt: 1, conversationId: chat });
  await company.settle();
  expect(agentActivityOf(anns.services.bus).companys()).toMatchObject([{ runId: 'run', deviceId: home.id }]);

  const cancel = vi.spyOn(home.services.turns, 'cancelRun').mockResolvedValue(true);
  await callMethod(anns.services, 'messages.stop', { conversationId: chat });
  await callMethod(anns.services, 'runs.cancel', { runId: 'run', agentId: kim, chatId: chat });
  expect(cancel.mock.calls).toMatchObject([
    ['run', { by: ann }],
    ['run', { by: ann }],
  ]);
  const aide = callers.agent(anns.services.agents.create({ name: 'Aide', createdBy: humanId }).id);
  const byAide = callMethod(anns.services, 'messages.stop', { conversationId: chat }, aide);
  await expect(byAide).rejects.toThrow('belongs to the company');

  agentActivityOf(home.services.bus).drop('run');
  home.services.agents.update(kim, { deviceId: anns.id });
  const fromHome = callMethod(home.services, 'messages.stop', { conversationId: chat, agentId: kim });
  await expect(fromHome).rejects.toThrow(/^Kim works on .* and can only be stopped there\.$/);
  // Whoever is not told of an agent learns nothing of it by its id.
  const closed = home.services.chats.create({ title: 'Plans', agentIds: [], people: [ann], createdBy: humanId }).id;
  await callMethod(home.services, 'messages.stop', { conversationId: closed, agentId: kim });
});

test('what a member can’t stop apart at the company is left alone, and their own agents stop on each of their PCs', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const kim = home.services.agents.create({ name: 'Kim', createdBy: humanId }).id;
  const chat = home.services.chats.create({ title: 'Launch', agentIds: [kim], people: [ann], createdBy: humanId }).id;
  await company.meet();
  const { services } = anns;
  const cancel = vi.spyOn(home.services.turns, 'cancelRun').mockResolvedValue(true);
  const entry = { agentId: kim, startedAt: 1, chats: [chat], deviceId: home.id };
  agentActivityOf(home.services.bus).set({ runId: 'run', agentId: kim, startedAt: 1, conversationId: chat });
  agentActivityOf(services.bus).showCompanys(home.id, [
    { ...entry, runId: 'run' },
    { ...entry, runId: 'left', background: true },
  ]);
  const stopLeft = callMethod(services, 'runs.cancel', { runId: 'left', agentId: kim });
  await expect(stopLeft).rejects.toThrow('belongs to the company');
  expect(cancel).not.toHaveBeenCalled();

  // One of their own that takes long to stop keeps no other at work.
  const aide = services.agents.create({ name: 'Aide', createdBy: humanId }).id;
  agentActivityOf(services.bus).set({ runId: 'own', agentId: aide, startedAt: 1, conversationId: chat });
  vi.spyOn(services.turns, 'cancelRun').mockReturnValue(new Promise(() => {}));
  void callMethod(services, 'messages.stop', { conversationId: chat });
  await company.settle();
  expect(cancel).toHaveBeenCalledWith('run', expect.anything());

  const laptop = await company.join(home, 'laptop', ann);
  await company.meet();
  anns.know(laptop, { user: services.pcs.self()?.user });
  expect(services.pcs.isOwnPc(laptop.id)).toBe(true);
  const own = services.chats.create({ title: 'Home', agentIds: [aide], createdBy: humanId }).id;
  services.agents.update(aide, { deviceId: laptop.id });
  await callMethod(services, 'messages.stop', { conversationId: own, agentId: aide });
});
