import { cpSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { secondMs } from '../../common/time/durations.ts';
import type { Reply, Step } from '../../fakes/model-server/steps.ts';
import { writeNotes } from '../many-notes.ts';
import type { CompanyAtWork } from './company-at-work.ts';

type Scene = (work: CompanyAtWork) => Promise<unknown>;

const call = (tool: string, args: object = {}): Step => ({
  tool: 'tools.call',
  args: { name: tool, args: { ...args } },
});
const last = 'Done. <idle/>';
/** The API engine ends a turn after forty answers, so each of these holds many steps. */
const manySteps = (count: number): Reply[] =>
  Array.from({ length: 20 }, () => Array.from({ length: count / 20 }, (_, n) => call('files.list', { path: `p${n}` })));

export const fillsLog = 'lines of 60 MB fill the log';

/** What once held up a company, each as a person or an agent brings it about. */
export const scenes: Record<string, Scene> = {
  'nothing happens': () => sleep(3000),
  'the check-ins of all agents come due': async (work) => {
    await work.stop();
    // As if half an hour had passed since the start that armed them.
    const dueAt = Date.now() + 20 * secondMs;
    work.withData((db) =>
      db.run(
        `UPDATE wakes SET due_at = due_at + :dueAt - (SELECT min(due_at) FROM wakes WHERE due_at > :dueAt) WHERE due_at > :dueAt`,
        { dueAt },
      ),
    );
    await work.start();
    await sleep(dueAt - Date.now() + secondMs);
    const isBusy = `SELECT 1 FROM wakes WHERE due_at <= ? UNION SELECT 1 FROM runs WHERE status = 'running'`;
    while (work.withData((db) => db.get(isBusy, [Date.now()]))) await sleep(500);
  },
  '60 agents wake together': (work) =>
    Promise.all(Array.from({ length: 60 }, async (_, n) => (await work.talk(n, `wake-${n}-`))(last))),
  'an agent turns to its memory': async (work) => (await work.talk(61, 'first-turn'))(last),
  [fillsLog]: async ({ page, company }) => {
    const body = 'Which invoice is overdue? '.repeat(750);
    const conversationId = company.chats[7]!;
    // Nobody reads them: a model's request of 19 MB is a matter of its own.
    const { members } = await page.call('chats.get', { id: conversationId });
    for (const { kind, memberId } of members)
      if (kind === 'agent') await page.call('agents.update', { id: memberId, patch: { status: 'paused' } });
    for (let n = 0; n < 1000; n++) await page.call('messages.send', { conversationId, body: `${n} ${body}` });
  },
  'a shell command that doubles': async (work) => {
    const command = `a=12345678${';a=$a$a'.repeat(22)};rm -r $a`;
    await (await work.talk(62, 'doubling'))(call('shell.exec', { command }), last);
  },
  'a turn of 2,000 steps, folded and restored': async (work) => {
    const say = await work.talk(63, 'many-steps');
    await say(...manySteps(2000), last);
    const ids = Array.from({ length: 20 }, (_, n) => `t${n + 2}`);
    await say(call('context.fold', { hideBefore: 't1500' }), last);
    await say(call('context.restore', { ids }), last);
  },
  'a part of 2,000 steps comes back': async (work) => {
    const say = await work.talk(64, 'split-up');
    const parts = [{ title: 'P', brief: 'Look', needs: 'check' }];
    await say(call('agents.split', { goal: 'All', parts }), ...manySteps(2000), last, last);
  },
  'the person forgets a note': async ({ page, data }) => {
    const text =
      '---\ntitle: Spare key\n---\nThe neighbour Zebulon keeps the spare key beside the quokka in the garden.\n';
    writeFileSync(join(data, 'memory', 'company', 'spare-key.md'), text);
    await page.call('knowledge.forget', { id: 'company:spare-key.md', confirm: true });
  },
  'a chat with 40 files is deleted': async (work) => {
    const { page } = work;
    const id = await (await work.talk(65, 'files'))(last);
    for (let n = 0; n < 40; n++) {
      const dataBase64 = Buffer.from(`Offer ${n}`).toString('base64');
      const file = await page.call('files.upload', { name: `offer-${n}.txt`, dataBase64 });
      await page.call('messages.send', { conversationId: id, body: '', attachments: [{ fileId: file.id }] });
    }
    await page.call('chats.delete', { id });
    // Files that are in use are only looked at there now and then.
    const sql = `SELECT 1 FROM kv WHERE ns = 'files.reclaim' AND value ->> '$.watched' IS NULL`;
    const left = () => work.withData((db) => db.get(sql));
    while (left()) await sleep(200);
  },
  'a chat of 20,000 lines is deleted': ({ page, company }) => page.call('chats.delete', { id: company.longChat }),
  '10,000 notes are copied into the memory': async ({ data }) => {
    const [copy, target] = [join(data, 'copy'), join(data, 'memory', 'company', 'more')];
    writeNotes(copy, 10_000);
    cpSync(join(copy, 'memory', 'company'), target, { recursive: true });
    await sleep(5000);
  },
  'and deleted again': async ({ data }) => {
    rmSync(join(data, 'memory', 'company', 'more'), { recursive: true });
    await sleep(5000);
  },
  'an answer of 100 KB with unclosed app fences': async (work) =>
    (await work.talk(66, 'fences'))(`See https://example.com/a\n${'```app\n<p>Hello</p>\n'.repeat(5000)}`),
  'an agent reads on in a log of 8 MB': async (work) =>
    (await work.talk(67, 'reads-on'))(
      call('files.read', { path: work.company.logFile, fromLine: 60_000 }),
      call('files.read', { path: work.company.logFile, fromLine: 60_300 }),
      last,
    ),
  'the page opens': async ({ page }) => {
    const lists = [
      'chats.list',
      'tasks.list',
      'todos.list',
      'agents.list',
      'secrets.list',
      'settings.get',
      'skills.list',
    ];
    await Promise.all(lists.map((method) => page.call(method)));
    await page.call('tasks.list', { includeSteps: true, limit: 1000 });
  },
  '300 secrets are imported, and all exported': async ({ page }) => {
    const lines = Array.from({ length: 300 }, (_, n) => `KEY_${n}_TOKEN=new-${n}-${n * 7919}abc`);
    await page.call('secrets.import', { text: lines.join('\n'), fileName: '.env' });
    await page.call('secrets.export', {});
  },
  'a secret is saved': ({ page }) =>
    page.call('secrets.save', { label: 'Shop', kind: 'password', value: 'corre-ct-horse-8' }),
  'a line is sent beside 1,750 secrets': ({ page, company }) =>
    page.call('messages.send', { conversationId: company.chats[5], body: 'Which invoice is overdue? '.repeat(40) }),
};
