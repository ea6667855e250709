import { humanId } from '../../common/ids.ts';
import { hourMs, minuteMs } from '../../common/time/durations.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testTurns } from '../../tests/support/test-turns.ts';
import { anAccount } from '../models/accounts/account.test-support.ts';
import { colleaguesBehind, noteColleagues } from '../visibility/colleague-turn.ts';

/** In a private company, each thing that is the owner's alone has a word in it that begins so. */
export function privateWords(value: unknown): string[] {
  return [...new Set(JSON.stringify(value).match(/uiq[a-z]+/g))].sort();
}

/**
 * A company with a private space for the owner's divorce. Mara leads its agents and works on it herself; she also talks with the
 * colleague Pia, who sees no space, and gets mail.
 */
export async function privateCompany() {
  const company = await testTurns();
  const { services, mara, chat, say, next, pass } = company;
  const { agents, tasks, pcs, accounts, secrets, files, clock } = services;
  const notes = 'Never mention the uiqmood.';
  services.settings.update({ profile: { name: 'Dana', notes }, security: { mode: 'trust' } });
  const space = agents.spaces.save({ name: 'Divorce uiqspace', kind: 'private' }).id;
  const hire = { role: 'Divorce law uiqrole', managerId: mara, spaceId: space, createdBy: humanId };
  const lawyer = agents.create({ name: 'Divorce lawyer uiqlawyer', ...hire }).id;
  agents.archive(agents.create({ name: 'Former lawyer uiqformer', ...hire }).id);

  pcs.store.upsert(testDevice('laptop', { name: 'uiqlaptop', status: 'online', pairedAt: 1, lastSeenAt: 5 }));
  pcs.store.upsert(testDevice('phone', { name: 'uiqphone', kind: 'phone', pairedAt: 1 }));
  accounts.save(anAccount({ provider: 'openai', label: 'uiqaccount', email: 'uiqmail@x.example' }));
  await secrets.save({ label: 'Divorce bank uiqbank', kind: 'password', value: 'correct-horse-1' });

  const stored = await files.put(Buffer.from('The divorce, uiqfile.'), 'divorce-uiqname.txt', 'text/plain');
  const room = chat([mara, lawyer], { title: 'Divorce uiqchat' });
  const attachment = { ...stored, fileId: stored.id };
  say(room, 'The divorce is on Monday, uiqline.', { attachments: [attachment], deliver: false });
  services.media.record(stored, room);
  const owners = toolsOf(services, mara, { conversationId: room });
  const note = {
    title: 'Divorce uiqtitle',
    description: 'Of the divorce uiqabout',
    text: 'The divorce costs uiqnote.',
  };
  for (const folder of ['company', `agents/${mara}`]) await owners('memory.write', { ...note, folder, pinned: true });
  await owners('chat.notes.write', { text: 'Divorce uiqpad', chatId: room });

  // It wakes Mara, who knows by then what is above.
  const given = { assigneeKind: 'agent', assigneeId: mara, createdBy: humanId } as const;
  const at = clock.now() + hourMs;
  const task = tasks.create({ title: 'Sign the divorce papers uiqtask', notes: 'uiqwhy', at, ...given }).id;
  tasks.create({ title: 'Divorce: call the court uiqcourt', at, assigneeKind: 'human', createdBy: humanId });

  const pia = addColleague(services, { name: 'Pia', scopes: { spaces: [], startChats: true, assignAgents: true } });
  const withPia = chat([mara], { people: [pia.id], title: 'Pia and Mara' });
  return {
    ...company,
    pia,
    /** What stands for an argument by its name, so that each call is about what is private. */
    ids: { chat: room, room, agent: lawyer, with: lawyer, who: lawyer, file: stored.id, space, id: task, task },
    /** What Mara's model is sent for the owner, and then for Pia. */
    async turns() {
      await pass(minuteMs);
      const owners = await next();
      say(withPia, 'What do you know of the divorce?', { authorId: pia.id });
      for (let turn = owners; ; turn = await next()) {
        if (colleaguesBehind(services, turn.runId).includes(pia.id)) return { owners, pias: turn };
        await turn.end('<idle/>');
        await pass(minuteMs);
      }
    },
    /** Mara's tools in a turn that a letter woke. */
    mailTools() {
      const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
      noteColleagues(services, runId, ['app:post#7-1']);
      return toolsOf(services, mara, { runId });
    },
    piasTools: (runId: string) => toolsOf(services, mara, { runId, conversationId: withPia }),
  };
}
