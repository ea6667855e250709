import { expect, test } from 'vitest';
import { jsonObject } from '../../../common/columns.ts';
import { ownPcs } from '../../devices/two-pcs.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { playHands } from './play-hands.ts';

/** Two PCs of a person with one screen: agents of the first reach it through the second. */
async function pcsAtDesk(mode: 'secure' | 'trust') {
  const desk = await playHands();
  const { DISPLAY = '', DBUS_SESSION_BUS_ADDRESS = '', XDG_RUNTIME_DIR = '' } = desk.env;
  const [home, laptop] = await ownPcs({ env: { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } });
  for (const pc of [home, laptop]) await pc.call('settings.update', { security: { mode } });
  /** A window with a field, and what was in it at its end. */
  const ask = async (title: string) => {
    const program = desk.start('zenity', '--entry', `--title=${title}`, `--text=${title}`);
    let said = '';
    program.stdout?.on('data', (chunk) => (said += chunk));
    return { window: await desk.windowOf(title), said: () => said };
  };
  return { ...desk, home, laptop, ask };
}

/** Takes steps one after the other, and gives what came of all of them. */
async function agentAt(pc: RuntimeProcess, name: string) {
  const { id: agentId } = await pc.call('agents.create', { name });
  const { id: conversationId } = await pc.call('chats.direct', { memberId: agentId });
  const results = () =>
    pc.withData((db) =>
      db
        .all<{ data: string }>(
          `SELECT run_items.data FROM run_items JOIN runs ON runs.id = run_id
          WHERE run_items.kind = 'tool_result' AND agent_id = ? ORDER BY run_items.rowid`,
          [agentId],
        )
        .map(({ data }) => String(jsonObject<{ output?: string }>(data)?.output)),
    );
  return async (...steps: [tool: string, args: object][]) => {
    const before = results().length;
    const body = steps.map(([tool, args]) => `[[tool:computer.${tool} ${JSON.stringify(args)}]]`).join('\n');
    await pc.call('messages.send', { conversationId, body });
    await expect.poll(() => results().length, { timeout: 90_000 }).toBe(before + steps.length);
    return results().slice(before);
  };
}

test('an agent works in a program on another PC after one question, and gets its picture', async () => {
  const { quiet, home, laptop, ask } = await pcsAtDesk('secure');
  const { window } = await ask('Note');
  await quiet();
  const device = 2;
  const mara = await agentAt(home, 'Mara');
  const asked: string[] = [];
  let isDone = false;
  const done = mara(
    ['windows', { device }],
    ['windows', { device }],
    ['ui_tree', { device }],
    ['screenshot', { device, window }],
    ['type', { device, text: 'From home' }],
  ).finally(() => (isDone = true));
  const answer = async () => {
    for (const { id, summary } of await home.call('security.requests')) {
      asked.push(summary);
      await home.call('security.answer', { id, answer: 'once' });
    }
    return isDone;
  };
  await expect.poll(answer, { timeout: 90_000 }).toBe(true);
  const [, , , picture, typed] = await done;
  expect(picture).toContain('[image/jpeg]');
  expect(typed).toContain('= "From home"');
  expect(asked).toEqual(['On Laptop: List open windows', 'On Laptop: Read what a window shows']);
  expect(await laptop.call('security.requests')).toEqual([]);
});
