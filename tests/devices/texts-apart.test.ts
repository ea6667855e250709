import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

test('what two PCs write while they are apart is one text on both, without what either took out', async () => {
  let pcs: RuntimeProcess[] = await ownPcs();
  const { id: agentId } = await pcs[0]!.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await pcs[0]!.call('chats.direct', { memberId: agentId });
  const write = async (pc: RuntimeProcess | undefined, ...lines: string[]) => {
    const text = lines.join('\n');
    await pc?.call('notes.save', { conversationId, text });
    await pc?.call('agents.setText', { agentId, id: 'system', text });
  };
  const read = async (pc: RuntimeProcess) => {
    const file = join(pc.data, 'agents', agentId, 'SYSTEM.md');
    const { text } = await pc.call('notes.get', { conversationId });
    return [text, existsSync(file) && readFileSync(file, 'utf8').trim()];
  };
  const allRead = (...lines: string[]) =>
    expect
      .poll(async () => new Set((await Promise.all(pcs.map(read))).flat()), { timeout: 60_000 })
      .toEqual(new Set([lines.join('\n')]));
  const startAgain = async (peer: 'lan' | 'off') => {
    await Promise.all(pcs.map((pc) => pc.stop()));
    pcs = await Promise.all(pcs.map(({ data, env }) => launchRuntime({ data, env, peer })));
  };

  await write(pcs[0], 'Rye', 'Milk', 'Salt', 'Yeast');
  await allRead('Rye', 'Milk', 'Salt', 'Yeast');
  await startAgain('off');
  await write(pcs[0], 'Rye', 'Milk', 'Yeast', 'Oats');
  await write(pcs[1], 'Corn', 'Rye', 'Salt', 'Yeast');
  await startAgain('lan');
  await allRead('Corn', 'Rye', 'Yeast', 'Oats');
  expect(pcs.flatMap((pc) => pc.problems())).toEqual([]);
}, 180_000);
