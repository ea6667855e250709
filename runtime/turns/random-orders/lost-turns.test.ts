import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { ownersStop } from '../../../tests/support/test-turns.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import { CompanyOfMembers } from '../../sync/members/company-of-members.test-support.ts';
import { resultText } from '../../tools/tool-result.ts';
import { WorkingPc, type World } from './working-pc.test-support.ts';

interface PlayedTurn {
  pc: WorkingPc;
  request: EngineRequest;
  /** What it was given to read. */
  text: string;
  end(result: Partial<EngineResult>): Promise<void>;
}

const offline = { code: 'unavailable', message: 'The provider cannot be reached.' } as const;

/** The owner's home PC and laptop, with Ben at work on the laptop. The test plays his model. */
async function benOnLaptop() {
  const { company, home, office, ann } = await CompanyOfMembers.start();
  const heard: string[] = [];
  const turns: PlayedTurn[] = [];
  const ordered: string[] = [];
  const think = (pc: WorkingPc, request: EngineRequest) =>
    new Promise<EngineResult>((resolve) => {
      const answer = (result: Partial<EngineResult>) => resolve({ text: '', stop: 'done', ...result });
      request.signal.addEventListener('abort', () => answer({ stop: 'interrupted' }));
      if (request.agentId !== ben) return answer({ text: 'no' });
      const end = async (result: Partial<EngineResult>) => {
        answer(result);
        await company.settle(500);
      };
      const text = request.input.map((item) => ('text' in item ? item.text : '')).join('\n');
      turns.push({ pc, request, text, end });
    });
  const steer: World['steer'] = (_, { text, taken }) => {
    heard.push(text);
    taken?.();
    return true;
  };
  const world: World = { think, steer, recall: () => false, find: () => 'None.', ship: (pc) => ordered.push(pc.name) };
  const [atHome, laptop] = [new WorkingPc(home, company, world), new WorkingPc(office, company, world)];
  for (const pc of [atHome, laptop]) await pc.start();
  const ben = atHome.services.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const open = (title: string) => atHome.services.chats.create({ title, agentIds: [ben], createdBy: humanId }).id;
  const [chat, trip] = [open('Money'), open('Trip')];
  const pass = async (ms: number) => {
    await company.timers.pass(ms);
    for (const pc of [atHome, laptop]) pc.look();
    await company.settle(500);
  };
  const meet = async () => {
    await company.meet(home, office);
    await pass(minuteMs);
  };
  const moveTo = async (pc: WorkingPc) => {
    await pc.ask('agents.update', { id: ben, patch: { deviceId: pc.played.id } });
    await company.settle(1000);
  };
  const say = async (pc: WorkingPc, body: string, conversationId = chat) => {
    const { id } = asObject(await pc.ask('messages.send', { conversationId, body, mentions: [ben] }));
    await company.settle(500);
    return String(id);
  };
  const annSays = async (pc: WorkingPc, body: string) => {
    const { chats } = pc.services;
    chats.setMembers(chat, { add: [ann] }, humanId);
    chats.send({ conversationId: chat, body, authorId: ann, authorKind: 'human', mentions: [ben] });
    await company.settle(500);
  };
  const next = () => turns.shift() ?? expect.fail('No turn began.');
  const answers = () =>
    [atHome, laptop].map(({ services }) =>
      services.chats
        .messages(chat)
        .flatMap(({ authorId, state, body }) => (authorId === ben ? `${state}: ${body}` : [])),
    );
  await meet();
  await moveTo(laptop);
  return { home: atHome, laptop, ben, turns, next, pass, meet, moveTo, say, annSays, trip, heard, answers, ordered };
}

const waits = /^final: I was in the middle of this on .*, which has not been reachable since 09:\d\d\./;

test.each([
  { how: 'loses its network, and its model with it', fails: true },
  { how: 'is closed' },
  { how: 'is closed after a call', calls: true },
])('an answer goes on at home, once, when the laptop $how', async ({ fails, calls }) => {
  const { home, laptop, turns, next, pass, meet, moveTo, say, answers } = await benOnLaptop();
  await say(laptop, 'Please transfer 80 euros');
  const { request, end } = next();
  if (calls) await request.callTool('shop.find', { item: 'o1' }, 'c1');
  else request.onEvent({ type: 'text', delta: 'I am about to' });
  await pass(1000);
  home.played.cut(laptop.played);
  if (fails) await end({ stop: 'error', error: offline });
  await pass(5 * minuteMs);

  if (calls) {
    expect([turns, answers()[0]]).toEqual([[], [expect.stringMatching(waits)]]);
    await meet();
  }
  const there = turns.findIndex(({ pc }) => pc === laptop);
  if (there >= 0) await turns.splice(there, 1)[0]?.end({ stop: 'error', error: offline });
  const turn = next();
  expect([turn.pc, turns]).toEqual([home, []]);
  if (!calls) expect(turn.text).toContain('Please transfer 80 euros');
  await turn.end({ text: 'Transferred.' });
  await meet();
  for (const lines of answers()) expect(lines.filter((line) => !waits.test(line))).toEqual(['final: Transferred.']);

  // By then its account there is trusted again.
  await pass(20 * minuteMs);
  await moveTo(laptop);
  await say(laptop, 'Thanks');
  const { text } = next();
  expect(text).toContain('Thanks');
  expect(text).not.toMatch(/80 euros|No answer of mine/);
});

test.each([{ apart: false }, { apart: true }])(
  'an agent knows on another PC that the person stopped what its record shows (done apart: $apart)',
  async ({ apart }) => {
    const { home, laptop, next, pass, meet, moveTo, say } = await benOnLaptop();
    if (apart) {
      home.played.cut(laptop.played);
      await say(laptop, 'Good morning');
      await next().end({ text: 'Good morning.' });
    }
    await say(laptop, 'Please transfer 80 euros');
    const { request } = next();
    await laptop.services.turns.cancelRun(request.runId, ownersStop);
    await pass(apart ? 5 * minuteMs : 1000);
    if (!apart) await moveTo(home);
    await say(home, 'Hello');
    if (apart) {
      next();
      await meet();
    }
    expect(next().text).toMatch(/A person stopped my last turn, in .*Hello/s);
  },
);

test('an agent that takes up what another PC was at knows what the person stopped here before', async () => {
  const { home, laptop, ben, next, pass, meet, say } = await benOnLaptop();
  home.played.cut(laptop.played);
  await pass(5 * minuteMs);
  await say(home, 'Please transfer 80 euros');
  await home.services.turns.cancelRun(next().request.runId, ownersStop);
  await laptop.ask('tasks.create', { title: 'Order tea', to: ben });
  await pass(1000);
  await next().request.callTool('shop.order', { item: 'o1' }, 'c1');
  await meet();
  const { pc, text } = next();
  expect([pc, text]).toEqual([home, expect.stringMatching(/A person stopped my last turn, in/)]);
});

test.each([
  { at: 'home' as const },
  { at: 'laptop' as const },
  { at: 'home' as const, behind: 'a colleague spoke' },
  { at: 'laptop' as const, behind: 'a colleague spoke' },
])('a turn hears that its line was changed at the $at $behind', async ({ at, behind }) => {
  const { [at]: pc, next, say, annSays, pass, heard } = await benOnLaptop();
  const id = await say(pc, 'Please transfer 80 euros');
  next();
  if (behind) await annSays(pc, 'Hello');
  await pc.ask('messages.edit', { id, body: 'Please transfer 8 euros' });
  await pass(1000);
  expect(heard).toEqual([expect.stringMatching(/edited #\d+; it now reads: "Please transfer 8 euros/)]);
});

test('a turn hears of a changed line also by what another PC had called it', async () => {
  const { home, laptop, next, say, pass, meet, heard } = await benOnLaptop();
  home.played.cut(laptop.played);
  const id = await say(laptop, 'Please order tea');
  next();
  await pass(5 * minuteMs);
  await say(home, 'Good morning');
  await next().end({ text: 'Good morning.' });
  await meet();
  const { request, text } = next();
  expect([JSON.stringify(request.history), text].map((read) => /#(\d+)\] Please order tea/.exec(read)?.[1])).toEqual([
    '1',
    '3',
  ]);
  await home.ask('messages.edit', { id, body: 'Please order coffee' });
  await pass(1000);
  expect(heard.join()).toMatch(/edited #3; it now reads: "Please order coffee.*I had read: "Please order tea"/);
});

test.each(['until its PC had woken', 'for a yes'])(
  'a call that waited %s does not run once its line has changed',
  async (waited) => {
    const { laptop, next, say, pass, meet, ordered } = await benOnLaptop();
    const { security } = laptop.services;
    if (waited === 'for a yes') await laptop.ask('settings.update', { security: { mode: 'secure' } });
    const id = await say(laptop, 'Please transfer 80 euros');
    const { request } = next();
    await pass(minuteMs);
    if (waited !== 'for a yes') {
      laptop.sleep();
      laptop.wake();
    }
    const call = request.callTool('shop.post', { item: 'o1' }, 'c1');
    await pass(1000);
    await laptop.ask('messages.edit', { id, body: 'Please transfer 8 euros' });
    for (const question of security.requests())
      await laptop.ask('security.answer', { id: question.id, answer: 'once' });
    await meet();
    expect(resultText(await call)).toContain('this call did not run. I read the change first.');
    expect(ordered).toEqual([]);
  },
);

test.each(['with them', 'elsewhere'])(
  'who takes an agent over that was busy %s leaves the lines of a colleague to a turn of their own',
  async (busy) => {
    const { home, laptop, next, say, annSays, pass, turns, trip } = await benOnLaptop();
    if (busy === 'elsewhere') await say(laptop, 'Hello', trip);
    await annSays(laptop, 'Please order tea');
    next();
    await say(laptop, 'Please transfer 80 euros');
    await pass(1000);
    home.played.cut(laptop.played);
    await pass(5 * minuteMs);
    const given: string[] = [];
    for (let turn = turns.find(({ pc }) => pc === home); turn; turn = turns.shift()) {
      given.push(turn.text);
      turns.length = 0;
      await turn.end({ text: 'Done.' });
    }
    const money = given.filter((text) => /tea|euros/.test(text));
    expect(money).toHaveLength(2);
    expect(money.filter((text) => !text.includes('tea'))).toHaveLength(1);
  },
);

test('a turn begins anew once it is known what a PC that was away has done for its lines', async () => {
  const { home, laptop, next, say, pass, meet } = await benOnLaptop();
  await say(laptop, 'Please order tea');
  const there = next();
  await pass(1000);
  home.played.cut(laptop.played);
  await pass(5 * minuteMs);
  const here = next();
  await there.request.callTool('shop.order', { item: 'o1' }, 'c1');
  await meet();
  expect([here.pc, here.request.signal.aborted]).toEqual([home, true]);
  expect(JSON.stringify(next().request.history)).toContain('o1 is on its way');
});

test('a colleague’s line that came from another PC before its wake is left to a turn of theirs', async () => {
  const { home, laptop, next, say, annSays, meet, pass, turns } = await benOnLaptop();
  const late = vi.spyOn(home.services.sync.links, 'after').mockResolvedValue(false);
  await annSays(home, 'Please order tea');
  await say(laptop, 'Please transfer 80 euros');
  const owners = next();
  expect(owners.text).toContain('80 euros');
  expect(owners.text).not.toContain('tea');
  await owners.end({ text: 'Done.' });
  late.mockRestore();
  home.played.cut(laptop.played);
  await meet();
  const anns = next();
  expect(anns.text).toContain('Please order tea');
  await anns.end({ text: 'Done.' });
  await pass(minuteMs);
  expect(turns).toEqual([]);
});

test('a Stop ends what another PC, which was away when it was pressed, had gone on with', async () => {
  const { home, laptop, next, say, pass, meet, turns } = await benOnLaptop();
  await say(laptop, 'Please transfer 80 euros');
  const { request } = next();
  await pass(1000);
  home.played.cut(laptop.played);
  await laptop.services.turns.cancelRun(request.runId, ownersStop);
  await pass(5 * minuteMs);
  const taken = next();
  expect([taken.pc, taken.request.signal.aborted]).toEqual([home, false]);
  await meet();
  expect([taken.request.signal.aborted, turns]).toEqual([true, []]);
});

test('a line that a Stop has ended does not come back from the PC where a turn had begun with it', async () => {
  const { home, laptop, next, say, meet, moveTo } = await benOnLaptop();
  await say(laptop, 'Please transfer 80 euros');
  await next().end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  await moveTo(home);
  await home.ask('work.stop', {});
  await home.ask('work.resume', {});
  home.played.cut(laptop.played);
  await meet();
  await say(home, 'Hello');
  expect(next().text).not.toContain('80 euros');
});

test('what a turn that was cut off had asked goes with the Stop of all work', async () => {
  const { laptop, next, say, pass } = await benOnLaptop();
  await laptop.ask('settings.update', { security: { mode: 'secure' } });
  await say(laptop, 'Please order tea by post');
  void next().request.callTool('shop.post', { item: 'o1' }, 'c1');
  await pass(1000);
  laptop.kill();
  await laptop.restart();
  const asked = () => laptop.services.security.requests().map(({ summary }) => summary);
  expect(asked()).toEqual(['Post o1']);
  await laptop.ask('work.stop', {});
  expect(asked()).toEqual([]);
});

test('what was written beside a turn is answered on the PC to which the agent moves', async () => {
  const { home, laptop, next, say, moveTo, pass, trip, heard, turns } = await benOnLaptop();
  await say(laptop, 'Please transfer 80 euros');
  next();
  await say(laptop, 'Please order tea', trip);
  expect(heard).toHaveLength(1);
  await moveTo(home);
  const given: string[] = [];
  for (let turn = next(); ; turn = next()) {
    given.push(turn.text);
    await turn.end({ text: 'Done.' });
    await pass(minuteMs);
    if (turns.length === 0) break;
  }
  expect(given).toEqual([expect.stringContaining('80 euros'), expect.stringContaining('Please order tea')]);
});

test('a part that begins once two PCs have met knows that the other one may have done the same', async () => {
  const { home, laptop, next, say, pass, meet, turns } = await benOnLaptop();
  await say(laptop, 'Please order tea');
  const there = next();
  await pass(1000);
  home.played.cut(laptop.played);
  await pass(5 * minuteMs);
  const parts = [{ title: 'Tea', brief: 'Order tea.', needs: 'check' }];
  await next().request.callTool('agents.split', { goal: 'Tea', parts }, 'c1');
  await there.request.callTool('shop.order', { item: 'o1' }, 'c1');
  await meet();
  const part = turns.find(({ text }) => text.includes('My part #1'));
  expect(part?.text).toMatch(/both ran me.*verify before repeating/s);
});

test.each([
  { asks: 'laptop' as const, does: 'home' as const, allowed: 'once they have met' },
  { asks: 'laptop' as const, does: 'home' as const, allowed: 'as they meet' },
  { asks: 'home' as const, does: 'laptop' as const, allowed: 'once they have met' },
  { asks: 'home' as const, does: 'laptop' as const, allowed: 'as they meet' },
])('a yes at the $asks, given $allowed, does nothing that was done at the $does', async ({ asks, does, allowed }) => {
  const company = await benOnLaptop();
  const { laptop, home, next, say, pass, meet, ordered } = company;
  const [asking, doing] = [company[asks], company[does]];
  await asking.ask('settings.update', { security: { mode: 'secure' } });
  await say(laptop, 'Please order tea by post');
  const there = next();
  await pass(1000);
  home.played.cut(laptop.played);
  await doing.ask('settings.update', { security: { mode: 'trust' } });
  await pass(5 * minuteMs);
  const here = next();
  const post = (pc: WorkingPc) => (pc === laptop ? there : here).request.callTool('shop.post', { item: 'o1' }, 'c1');
  const asked = post(asking);
  await pass(1000);
  expect(asking.services.security.requests()).toHaveLength(1);
  await post(doing);

  const allow = async () => {
    for (const { id } of asking.services.security.requests())
      await asking.ask('security.answer', { id, answer: 'once' });
  };
  const met = meet();
  if (allowed === 'as they meet') await allow();
  await met;
  await allow();
  expect(resultText(await asked)).toMatch(/went with it|did not run/);
  expect([ordered, company.home.services.security.requests(), laptop.services.security.requests()]).toEqual([
    [doing.name],
    [],
    [],
  ]);
});

test.each([{ home: 'has seen to it', does: true }, { home: 'has not' }])(
  'what a turn had asked on a PC that was away is asked on at home, but for what that $home',
  async ({ does }) => {
    const { home, laptop, next, say, pass, meet, turns } = await benOnLaptop();
    const asked = () => [home, laptop].map(({ services }) => services.security.requests().length);
    for (const pc of [home, laptop]) await pc.ask('settings.update', { security: { mode: 'secure' } });
    await say(laptop, 'Please order tea by post');
    const { request, end } = next();
    await pass(1000);
    const ask = async () => {
      const call = request.callTool('shop.post', { item: 'o1' }, 'c1');
      await pass(1000);
      laptop.services.security.endWaits(request.runId);
      await call;
      await end({ text: 'I wait for your yes.' });
    };
    if (!does) await ask();
    home.played.cut(laptop.played);
    await pass(5 * minuteMs);
    if (does) {
      await next().end({ text: 'It is ordered.' });
      await ask();
    }
    await meet();
    expect(asked()).toEqual([does ? 0 : 1, 0]);
    expect(turns).toEqual([]);
  },
);

test('a part that is at work as two PCs meet repeats no call of the other one', async () => {
  const { home, laptop, next, say, pass, meet, turns, ordered } = await benOnLaptop();
  await home.ask('settings.update', { security: { mode: 'secure' } });
  await say(laptop, 'Please order tea by post');
  const there = next();
  await pass(1000);
  home.played.cut(laptop.played);
  await laptop.ask('settings.update', { security: { mode: 'trust' } });
  await pass(5 * minuteMs);
  const parts = [{ title: 'Tea', brief: 'Order tea.', needs: 'check' }];
  const origin = next();
  await origin.request.callTool('agents.split', { goal: 'Tea', parts }, 'c1');
  await origin.end({ text: 'My part is on it.' });
  await pass(1000);
  const part = turns.find(({ text }) => text.includes('My part #1')) ?? expect.fail('No part began.');
  await there.request.callTool('shop.post', { item: 'o1' }, 'c1');
  const met = meet();
  const call = part.request.callTool('shop.order', { item: 'o1' }, 'c1');
  await met;
  expect(resultText(await call)).toContain('this call did not run');
  expect(ordered).toEqual([laptop.name]);
});

test.each([
  { letGo: 'at both', back: false, has: 'Ben' },
  { letGo: 'at both', back: true, has: 'Ida' },
  { letGo: 'at the laptop', back: false, has: 'Ben' },
  { letGo: 'at the laptop', back: true, has: 'Ida' },
])('what an agent was given while it was let go $letGo goes on (taken back: $back)', async (play) => {
  const { home, laptop, ben, turns, pass, meet } = await benOnLaptop();
  const { agents, tasks } = home.services;
  const ida = agents.create({ name: 'Ida', createdBy: humanId }).id;
  const give = () => tasks.create({ title: 'Order tea', createdBy: ben, assigneeKind: 'agent', assigneeId: ida }).id;
  const before = play.letGo === 'at both' && give();
  await pass(1000);
  home.played.cut(laptop.played);
  await laptop.ask('agents.archive', { id: ida, successorId: ben });
  await pass(minuteMs);
  const taskId = before || give();
  if (play.letGo === 'at both') await home.ask('agents.archive', { id: ida });
  await meet();
  if (play.back) await home.ask('agents.restore', { id: ida });
  await pass(minuteMs);
  for (const { services } of [home, laptop]) {
    const { assigneeId, status } = services.tasks.require(taskId);
    expect([services.agents.get(assigneeId ?? '')?.name, status]).toEqual([play.has, 'open']);
  }
  if (!play.back) expect(turns.map(({ text }) => text).join()).toContain('Order tea');
});
