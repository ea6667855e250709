import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { asObject } from '../../../../common/json.ts';
import { mergeEdits } from '../../../../common/text/merge-edits.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import { type TestPc, twoPcs } from '../../kinds/two-pcs.test-support.ts';
import { serveFilePiece } from '../pieces/file-piece-servers.ts';
import { randomFrom } from './random-folder.test-support.ts';

const runs = Number(process.env.RUNS ?? 3);
const steps = 60;

interface Text {
  read(pc: TestPc): Promise<string>;
  /** As the page does, which began from `over`. */
  save(pc: TestPc, text: string, over: string): Promise<unknown>;
  /** As an agent does. */
  change(pc: TestPc, change: { old?: string; new: string }): Promise<{ isError?: boolean }>;
}

test(
  'whatever a person, an agent and another PC make of one text, each word that nobody took out is there on both, and no other',
  async () => {
    const { home, laptop, ...pcs } = await twoPcs();
    const meet = async () => {
      for (const pc of [home, laptop]) await pc.sync.records.stampOutside();
      expect(await pcs.meet()).toEqual([]);
    };
    for (const [pc, other] of [[home, laptop] as const, [laptop, home] as const]) {
      const call = async (_: string, __: string, params: unknown) =>
        serveFilePiece(other, asObject(params), pc.pcs.self()?.id ?? '');
      Object.assign(pc, { devices: { isOnline: () => true, call } });
    }
    const agentId = home.agents.create({ name: 'Mara', instructions: 'w0', createdBy: humanId }).id;
    const conversationId = home.chats.create({ title: 'Plan', agentIds: [agentId], createdBy: humanId }).id;
    await meet();
    const agentOn = (pc: TestPc) => toolsOf(pc, agentId, { conversationId });
    const texts: Record<string, Text> = {
      notes: {
        read: async (pc) => (await callMethod(pc, 'notes.get', { conversationId })).text,
        async save(pc, text, over) {
          const present = await callMethod(pc, 'notes.get', { conversationId });
          const both = mergeEdits(over, text, present.text);
          return callMethod(pc, 'notes.save', { conversationId, text: both, onlyOver: present.version });
        },
        change: (pc, change) => agentOn(pc)('chat.notes.write', { changes: [change] }),
      },
      instructions: {
        read: async (pc) => pc.agents.instructions(agentId).forOwnerAlone(),
        save: (pc, text, over) => callMethod(pc, 'agents.setText', { agentId, id: 'system', text, over }),
        change: (pc, change) => agentOn(pc)('agents.update', { instructions: [change] }),
      },
    };
    for (let run = 1; run <= runs; run++)
      for (const [name, text] of Object.entries(texts)) {
        const fault = await play(text, run);
        expect(fault, `${name}, RUNS=${run}`).toBeUndefined();
      }

    async function play(text: Text, seed: number): Promise<string | undefined> {
      const random = randomFrom(seed);
      const [written, taken] = [new Set<string>(), new Set<string>()];
      const typing: { pc: TestPc; over: string; next: string; word: string; gone?: string }[] = [];
      const save = async ({ pc, over, next, word, gone }: (typeof typing)[number]) => {
        // Of the same lines, the page shows what others made of them, and the person types anew.
        const isSaved = await text.save(pc, next, over).then(
          () => true,
          () => false,
        );
        if (!isSaved) return;
        written.add(word);
        if (gone) taken.add(gone);
      };
      for (let step = 1; step <= steps; step++) {
        const pc = random(2) ? home : laptop;
        pc.clock.advance(1 + random(5000));
        const word = `w${seed}x${step}`;
        const present = await text.read(pc);
        const lines = present.split('\n');
        const at = random(lines.length + 1);
        const old = random(3) === 0 ? lines[at]?.trim() : undefined;
        switch (random(5)) {
          case 0:
            await meet();
            break;
          case 1: {
            const { isError } = await text.change(pc, old ? { old, new: word } : { new: word });
            if (isError) return `the agent could not write ${word} over ${old}`;
            written.add(word);
            if (old) taken.add(old);
            break;
          }
          case 2: {
            const next = lines.toSpliced(at, old ? 1 : 0, word).join('\n');
            typing.push({ pc, over: present, next, word, gone: old });
            break;
          }
          default: {
            const [typed] = typing.splice(0, 1);
            if (typed) await save(typed);
          }
        }
      }
      for (const typed of typing) await save(typed);
      await meet();
      await meet();
      const [here, there] = [await text.read(home), await text.read(laptop)];
      if (here !== there) return `apart: ${JSON.stringify([here, there])}`;
      const missing = [...written].filter((word) => !taken.has(word) && !here.split(/\s+/).includes(word));
      if (missing.length > 0) return `without ${missing}: ${JSON.stringify(here)}`;
      const back = here.split(/\s+/).filter((word) => taken.has(word));
      return back.length > 0 ? `with ${back}, which was taken out: ${JSON.stringify(here)}` : undefined;
    }
  },
  timeForRuns(runs * 20),
);
