import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { noteOwners, noteWriting, settleWritings, unseenAmong } from '../../../security/gate/whose-files.ts';
import { noteColleagues } from '../../../visibility/colleague-turn.ts';
import { twoPcs } from '../two-pcs.test-support.ts';

test('a colleague’s script that comes to the owner’s other PC is known there, until the owner has read it on either', async () => {
  const { home, laptop, meet } = await twoPcs();
  const agentId = home.agents.create({ name: 'Mara', createdBy: 'human' }).id;
  const { id: runId } = home.runs.start({ agentId, trigger: 'message' });
  noteColleagues(home, runId, ['per_ann00000']);
  const at = ({ paths }: typeof home, name: string) => join(paths.workspace, name);
  noteWriting(home, {
    agentId,
    runId,
    capability: 'write',
    path: at(home, 'a.sh'),
    summary: 'Write',
    fingerprint: 'a',
  });
  writeFileSync(at(home, 'a.sh'), 'echo sent');
  home.runs.end(runId, { status: 'done' });
  settleWritings(home);
  writeFileSync(at(laptop, 'b.sh'), 'echo sent');
  await meet();
  expect(unseenAmong(laptop, [at(laptop, 'b.sh')])).toHaveLength(1);
  laptop.clock.advance(1000);
  noteOwners(laptop, at(laptop, 'b.sh'));
  await meet();
  expect(unseenAmong(home, [at(home, 'a.sh')])).toEqual([]);
});
