import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { know, pc } from '../../devices/mesh/mesh.test-support.ts';
import { registerPeerMethods } from '../../rpc/devices/peer-methods.ts';
import { resultText } from '../../tools/tool-result.ts';
import { splitRepository } from '../git/worktrees/worktrees.test-support.ts';

/** Mara in a turn of her own. The test plays her, and calls the tools as the engine would. */
async function maraWorks(engine = {}) {
  const company = await testTurns({ engine });
  const { chat, say, next, mara } = company;
  const room = chat([mara]);
  say(room, 'Plan the trip');
  const origin = await next();
  let calls = 0;
  const call = async (turn: typeof origin, name: string, args: JsonObject): Promise<string> =>
    resultText(await turn.callTool(`agents.${name}`, args, `c${++calls}`));
  const part = (title: string, more = {}) => ({ title, brief: `Do ${title}`, needs: 'check', ...more });
  const split = (...titles: string[]) =>
    call(origin, 'split', { goal: 'The trip', parts: titles.map((title) => part(title)) });
  return { ...company, room, origin, call, part, split };
}

test('a part asks its origin, gets its answer, and adds a part of its own', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { origin, call, part, split, next } = await maraWorks({ steer });
  const made = JSON.parse(await split('Hotels', 'Trains'));
  expect(made).toMatchObject({ ok: true, parts: [{ idx: 1, title: 'Hotels' }, { idx: 2 }] });
  expect(made.next).toMatch(/^My 2 parts start as soon as this turn ends/);
  const { groupId } = made;
  expect(await call(origin, 'split_tell', { to: 2, text: 'By day' })).toContain('it reads it when it starts');
  await origin.end('On it.');
  const [hotels, trains] = [await next(), await next()];
  expect(trains.text).toContain('My origin tells me: By day');

  expect(await call(hotels, 'split_tell', { to: 'origin', text: 'Which city?' })).toContain('it wakes my origin');
  const asked = await next();
  expect(asked.text).toContain(`My part #1 “Hotels” (group ${groupId}) tells me: Which city?`);
  expect(await call(hotels, 'split_tell', { to: 'origin', text: 'Soon?' })).toContain('at its next step');
  const told = JSON.parse(await call(asked, 'split_tell', { to: 'all', text: 'Rome', temperature: 0.2 }));
  expect(told.told).toEqual(
    [1, 2].map((idx) => ({
      idx,
      changed: 'from its next start (its running turn stays on what it runs)',
      note: 'it reads it at its next step',
    })),
  );
  expect(steered.at(-1)).toBe('My origin tells me: Rome\nMy origin set me to temperature 0.2 from my next start.');

  const added = { goal: 'More', parts: [part('Food')], wait: true };
  expect(await call(hotels, 'split', added)).toContain('My new part starts now beside me');
  const food = await next();
  expect(food.text).toContain('My part #3 of 3 – Food');
  expect(await call(hotels, 'split_tell', { to: 3, text: 'Hi' })).toContain('at its next step');
  expect(steered.at(-1)).toBe('My other part #1 “Hotels” tells me: Hi');

  await hotels.end('The Ritz');
  expect(await call(asked, 'split_results', { idx: 1 })).toContain('The Ritz');
  expect(await call(asked, 'split_tell', { to: 1, text: 'Thanks' })).toContain('"ended":"done"');
  expect(await call(asked, 'split_results', { steps: 3 })).toMatch(
    /#2 Trains – still running.*#3 Food – still running/s,
  );
  expect(await call(asked, 'split_tell', { to: 3, stop: true, text: 'We eat at home' })).toMatch(
    /"stopped":true.*Nobody reads the text/,
  );
  expect(await call(asked, 'split_tell', { to: 'all', stop: true })).toBe('{"ok":true,"stopped":1}');
});

test('a number that names parts of two groups reaches neither, and no ended one', async () => {
  const { services, origin, call, split, next } = await maraWorks();
  const groupIds = [];
  for (const title of ['Hotels', 'Trains', 'Food']) groupIds.push(JSON.parse(await split(title)).groupId);
  await origin.end('On it.');
  const parts = [await next(), await next(), await next()];
  const [hotels, trains] = groupIds;
  await parts.find(({ text }) => text.includes('– Food'))?.end('Pasta');
  const asked = await next();
  const several = `"#1" fits The trip (${trains}), The trip (${hotels}): name one by id.`;
  expect(await call(asked, 'split_tell', { to: 1, stop: true })).toBe(several);
  expect(services.splits.activeOn(asked.agentId, 'main')).toMatchObject([{ running: 1 }, { running: 1 }]);
  expect(await call(asked, 'split_tell', { to: 1, stop: true, groupId: trains })).toContain('"stopped":true');
  expect(await call(asked, 'split_tell', { to: 1, stop: true })).toContain(`"groupId":"${hotels}"`);
});

test('a call that waits shows what it waits for, and answers with results and notes', async () => {
  const { services, origin, call, part, next } = await maraWorks();
  const waiting = call(origin, 'split', { goal: 'The trip', parts: [part('Hotels')], wait: true });
  const hotels = await next();
  expect(services.turns.activity()).toEqual(
    expect.arrayContaining([expect.objectContaining({ note: 'Waiting for 1 part of me' })]),
  );
  expect(await call(hotels, 'split_tell', { to: 'origin', text: 'Full in May' })).toContain(
    'in the result of the call it waits in',
  );
  await hotels.end('The Ritz');
  expect(await waiting).toMatch(
    /^# Split results.*The Ritz.*- My part #1 “Hotels” \(group \w+\) tells me: Full in May$/s,
  );
  await origin.end('The Ritz.');
});

test('an agent hears at once when a part is to start without items that it has not got', async () => {
  const { origin, call, part } = await maraWorks();
  const forked = part('Hotels', { context: 'fork', hideBefore: 't77', keep: ['m1'] });
  expect(JSON.parse(await call(origin, 'split', { goal: 'The trip', parts: [forked] })).note).toMatch(
    /^Part #1 starts with more of my context: t77 \(no such item\)/,
  );
});

test('a call that waits answers before its engine gives up on it, and says what goes on', async () => {
  const { origin, call, part } = await maraWorks({ longestCallMs: () => 30_001 });
  expect(await call(origin, 'split', { goal: 'The trip', parts: [part('Hotels')], wait: true })).toMatch(
    /^My wait is over, and none of these parts has ended yet\.\nMy parts that still work come back to me on their own/s,
  );
});

test('what makes no sense is refused, and stores nothing', async () => {
  const { services, mara, origin, call, part, split, next } = await maraWorks();
  const refused = async (turn: typeof origin, name: string, args: JsonObject, text: string) =>
    expect(await call(turn, name, args), text).toContain(text);
  await refused(origin, 'split_tell', { to: 1, text: 'Hi' }, 'I have no parts to talk with.');
  await refused(origin, 'split_results', { steps: 1 }, 'I have no split group yet.');
  await refused(
    origin,
    'split',
    { goal: 'G', parts: [{ title: 'T', brief: 'B' }] },
    'Part #1 starts fresh: needs says',
  );
  await refused(
    origin,
    'split',
    { goal: 'G', parts: [part('T', { after: [1] })] },
    'leave its after out. Nothing was split.',
  );
  await refused(origin, 'split', { goal: 'G', parts: [] }, 'Invalid arguments for agents.split:');
  expect(services.splits.list({ agentId: mara })).toEqual([]);

  await split('Hotels', 'Trains');
  await refused(origin, 'split_tell', { to: 'origin', text: 'Hi' }, 'I am the origin');
  await refused(origin, 'split_tell', { to: 9, text: 'Hi' }, 'has no part #9.');
  await refused(origin, 'split_tell', { to: 'all', stop: true, text: 'Bye' }, 'Stopping every group takes stop alone.');
  await refused(origin, 'split_tell', { to: 1 }, 'Say what: text, model, effort, temperature or stop.');
  await refused(origin, 'split_tell', { to: 1, model: 'no-such' }, 'It also takes same, cheap or strong.');
  await refused(origin, 'split_merge', { groupId: 'sgr_x', idx: 1, action: 'merge' }, 'I have no split group sgr_x.');
  await origin.end('On it.');
  const hotels = await next();
  await refused(hotels, 'split_tell', { to: 1, text: 'Me' }, 'That part is me.');
  await refused(hotels, 'split_tell', { to: 'origin', stop: true }, 'My origin sets its own model');
  await settled();
});

test('an agent that has moved to another PC merges what it had split on the one before', async () => {
  const { services, mara, group, worked } = await splitRepository();
  await worked('Text', { 'a.txt': 'theirs\n' });
  const [home, laptop] = [await pc('Home', services), await pc('Laptop')];
  const laptopId = know(home, laptop);
  know(laptop, home);
  registerPeerMethods(services);
  const row = services.db.get('SELECT * FROM agents WHERE id = ?', [mara]) ?? {};
  insertRows(laptop.services.db, 'agents', { ...row, id: mara });
  services.db.run('UPDATE agents SET device_id = ? WHERE id = ?', [laptopId, mara]);
  await laptop.services.devices.ping(services.identity.deviceId);
  const merge = (groupId: string) =>
    toolsOf(laptop.services, mara)('agents.split_merge', { groupId, idx: 1, action: 'merge' });
  expect((await merge(group.id)).text).toMatch(/^Merged ot\/split-text-\w+ \(part #1\) into main/);
  expect((await merge('sgr_x')).text).toContain('I have no split group sgr_x.');
});

test("an origin merges a part's branch, or hears what keeps it from that", async () => {
  const { services, mara, site, git, write, group, worked } = await splitRepository();
  const files = Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`${index + 10}.txt`, 'theirs']));
  await worked('Text', { 'a.txt': 'theirs\n' });
  await worked('Many', files);
  const call = toolsOf(services, mara);
  const merge = (idx: number, action = 'merge') => call('agents.split_merge', { groupId: group.id, idx, action });
  expect((await merge(1)).text).toMatch(/^Merged ot\/split-text-\w+ \(part #1\) into main \(commit [0-9a-f]{7}\)\.$/);
  expect((await merge(1)).text).toContain('Part #1 is already merged.');
  expect(services.splits.list({ groupId: group.id })[0]?.splits[0]?.branch).toMatchObject({
    merged: 'merged',
    stat: '1 file +1 −1',
  });

  write(site, Object.fromEntries(Object.keys(files).map((name) => [name, 'mine'])));
  git(site, 'add', '-A');
  git(site, 'commit', '-q', '-m', 'Mine');
  const conflict = await merge(2);
  expect([conflict.isError, conflict.text]).toEqual([
    true,
    expect.stringMatching(/conflicts in 10\.txt, .*19\.txt \+2 more\. My folder is unchanged\./),
  ]);
  for (const _ of 'twice')
    expect((await merge(2, 'discard')).text).toMatch(/^Discarded part #2: ot\/\S+ and its folder are deleted\.$/);
});
