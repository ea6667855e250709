import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

const versions = (process.env.PC_VERSIONS ?? '').split(',');

test('what two PCs write apart and together', async () => {
  let pcs = await ownPcs();
  const again = async (peer: 'lan' | 'off') => {
    for (const pc of pcs) await pc.stop();
    pcs = (await Promise.all(
      pcs.map(({ data, env }, at) => launchRuntime({ data, env, peer, version: versions[at] || undefined })),
    )) as [RuntimeProcess, RuntimeProcess];
  };
  const [home] = pcs;
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await home.call('chats.direct', { memberId: agentId });
  const skill = (pc: RuntimeProcess) => join(pc.data, 'workspace', 'skills', 'pay', 'SKILL.md');
  const texts = {
    notes: {
      read: async (pc: RuntimeProcess) => (await pc.call('notes.get', { conversationId })).text,
      write: (pc: RuntimeProcess, text: string) => pc.call('notes.save', { conversationId, text }),
    },
    system: {
      read: async (pc: RuntimeProcess) => {
        const file = join(pc.data, 'agents', agentId, 'SYSTEM.md');
        return existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
      },
      write: (pc: RuntimeProcess, text: string) => pc.call('agents.setText', { agentId, id: 'system', text }),
    },
    human: {
      read: async (pc: RuntimeProcess) => {
        const file = join(pc.data, 'agents', agentId, 'HUMAN.md');
        return existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
      },
      write: (pc: RuntimeProcess, text: string) => pc.call('agents.setHuman', { agentId, text }),
    },
    skill: {
      read: async (pc: RuntimeProcess) =>
        existsSync(skill(pc)) ? readFileSync(skill(pc), 'utf8').replace(/^---[\s\S]*?---\n+/, '').trim() : '',
      write: async (pc: RuntimeProcess, text: string) => {
        if (!existsSync(skill(pc))) return pc.call('skills.save', { name: 'pay', description: 'Pays.', body: text });
        writeFileSync(skill(pc), `---\nname: pay\ndescription: Pays.\n---\n\n${text}\n`);
      },
    },
  };
  const names = Object.keys(texts) as (keyof typeof texts)[];
  const all = (pc: RuntimeProcess) => Promise.all(names.map((name) => texts[name].read(pc)));
  const write = async (pc: RuntimeProcess, text: string) => {
    for (const name of names) await texts[name].write(pc, text);
  };
  const yes = async () => {
    for (const pc of pcs)
      for (const { id } of await pc.call('security.requests')) await pc.call('security.answer', { id, answer: 'once' });
  };
  const show = async (title: string) => {
    for (let n = 0; n < 8; n++) {
      await new Promise((resolve) => setTimeout(resolve, 1500));
      await yes();
    }
    const found = await Promise.all(pcs.map(all));
    console.log(`== ${title}\n${names.map((name, at) => `${name}: ${JSON.stringify(found.map((each) => each[at]))}`).join('\n')}`);
    for (const pc of pcs)
      for (const folder of [join(pc.data, 'agents', agentId), join(pc.data, 'workspace', 'skills', 'pay')])
        if (existsSync(folder)) {
          const rejected = readdirSync(folder).filter((name) => name.includes('rejected'));
          if (rejected.length) console.log('rejected', rejected);
        }
  };
  await write(pcs[0], 'Rye\nSpelt\nMilk\nSalt');
  await show('first');
  await write(pcs[1], 'Rye\nMilk\nSalt\nYeast');
  await show('laptop: -Spelt +Yeast');
  await write(pcs[0], 'Rye\nMilk\nSalt\nYeast\nOats');
  await show('home: +Oats');
  await again('off');
  await write(pcs[0], 'Rye\nMilk\nYeast\nOats\nhome');
  await write(pcs[1], 'laptop\nRye\nSalt\nYeast\nOats');
  await again('lan');
  await show('apart: home -Salt +home at end, laptop -Milk +laptop at top');
  await again('off');
  await write(pcs[0], 'Rye by home\nYeast');
  await write(pcs[1], 'Rye by laptop\nYeast');
  await again('lan');
  await show('apart: both change Rye, whole text');
  const units = () =>
    pcs.map((pc) => pc.withData((db) => db.all("SELECT kind, key, v FROM sync_units WHERE kind IN ('chat_notes', 'files') ORDER BY kind, key")));
  const before = units();
  await new Promise((resolve) => setTimeout(resolve, 8000));
  const after = units();
  console.log('settled', JSON.stringify(before) === JSON.stringify(after), before.map((each) => each.length));
  for (const pc of pcs) console.log(pc.problems());
}, 400_000);
