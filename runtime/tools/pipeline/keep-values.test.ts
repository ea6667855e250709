import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';

const before = 'Open at 8\nWifi: correct-horse-battery\n';
const masked = 'Open at 9\nWifi: secret://wifi\n';
const after = 'Open at 9\nWifi: correct-horse-battery';

test('what a person wrote keeps its secrets when an agent writes it anew', async () => {
  const { services, mara } = await testCompany();
  const { chats, tasks, skills, agents, modes } = services;
  const conversationId = chats.create({ title: 'Shop', agentIds: [mara], createdBy: humanId }).id;
  const call = toolsOf(services, mara, { conversationId });
  const ot = { kind: 'owner', agentId: mara } as const;

  await callMethod(services, 'notes.save', { conversationId, text: before });
  const { id } = tasks.create({ title: 'Open', notes: before, assigneeId: mara, createdBy: humanId });
  skills.save({ name: 'open-shop', body: before, ownerAgentId: mara });
  agents.update(mara, { instructions: before });
  modes.save({ key: 'shop', name: 'Shop', description: 'The shop', instructions: before });
  const file = join(services.paths.workspace, 'shop.txt');
  writeFileSync(file, before);
  // What is known for a secret when the person writes it never stands open in these texts.
  await services.secrets.save({ id: 'wifi', label: 'Wifi', kind: 'password', value: 'correct-horse-battery' });

  const roads: [
    tool: string,
    args: (change: object) => JsonObject,
    read: () => string | undefined | Promise<string>,
  ][] = [
    [
      'chat.notes.write',
      (change) => ({ changes: [change] }),
      async () => (await callMethod(services, 'notes.get', { conversationId })).text,
    ],
    ['tasks.update', (change) => ({ id, notes: [change] }), () => tasks.require(id).notes],
    ['skills.save', (change) => ({ name: 'open-shop', changes: [change] }), () => skills.get('open-shop', mara)?.body],
    ['agents.update', (change) => ({ instructions: [change] }), () => agents.instructions(mara).forOwnerAlone()],
    ['modes.save', (change) => ({ key: 'shop', instructions: [change] }), () => modes.get('shop').instructions],
  ];
  for (const [tool, args, read] of roads) {
    const all = { old: 'Open at 8\nWifi: secret://wifi', new: masked };
    expect(await call(tool, args(all))).toMatchObject({ isError: false });
    expect(await read(), tool).toContain(after);
    const changed = args({ old: 'Wifi:', new: 'Guests:' });
    expect((await call(tool, changed)).text, tool).toContain('Nothing was written: line 2');
    expect(await read(), tool).toContain(after);
  }
  await callMethod(services, 'files.writePath', { path: file, text: masked }, ot);
  expect(readFileSync(file, 'utf8')).toContain(after);
});
