import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { dayMs } from '../common/time/durations.ts';
import { databaseFile } from '../runtime/storage/data-paths.ts';
import type { Database } from '../runtime/storage/database.ts';
import { firstChat } from './page/chat-page.ts';
import { writeFiles } from './support/folder-files.ts';
import { launchRuntime } from './support/runtime.ts';

const steps = 15_000;

/** An agent's steps of long ago, all of them in its context, and what somebody said after them. */
function fillPast(db: Database, agentId: string, said: string): void {
  const at = Date.now() - 100 * dayMs;
  const count = `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${steps})`;
  db.tx(() => {
    db.run(
      `${count} INSERT INTO runs (id, agent_id, "trigger", status, started_at, ended_at)
       SELECT 'old' || i, :agentId, 'message', 'done', :at, :at FROM n WHERE i % 10 = 0`,
      { agentId, at },
    );
    db.run(
      `${count} INSERT INTO run_items (id, run_id, seq, kind, name, data, created_at)
       SELECT 'step' || i, 'old' || ((i + 9) / 10 * 10), i, 'tool_result', 'files.read',
         json_object('callId', i, 'ok', 1, 'output', hex(randomblob(1500))), :at FROM n`,
      { at },
    );
    db.run(
      `${count} INSERT INTO context_items (agent_id, conversation_id, item_id, kind, run_id, "order", created_at, state, applied, ref)
       SELECT :agentId, 'main', 't' || (i + 1000), 'tool', 'old10', i + 1000, :at, 'hidden', 'hidden', 'item:step' || i FROM n`,
      { agentId, at },
    );
    db.run("UPDATE context_items SET ref = NULL WHERE item_id = 't' || ?", [steps + 1000]);
    const wording = JSON.stringify({ text: said });
    db.run("INSERT INTO kv (ns, key, value, updated_at) VALUES ('context-wording', ?, ?, ?)", [
      `${agentId}|main|t${steps + 1000}`,
      wording,
      at,
    ]);
  });
}

test('what a kill cuts off is carried on: forgetting a note, deleting old steps, and shrinking the file', async () => {
  let runtime = await launchRuntime();
  const { data } = runtime;
  const { agentId, chatId } = await firstChat(runtime);
  const said = 'The neighbour Zebulon keeps the spare key beside the quokka';
  const number = (sql: string) => runtime.withData((db) => Number(Object.values(db.get(sql) ?? {})[0]));
  const until = async (isSo: () => boolean) => {
    while (!isSo()) await sleep(2);
  };
  /** `isCutOff` looks at what the kill has left, before the next start goes on with it. */
  const killAndStart = async (isCutOff: () => boolean) => {
    await runtime.stop('SIGKILL');
    expect(isCutOff()).toBe(true);
    runtime = await launchRuntime({ data });
  };
  await runtime.stop();
  runtime.withData((db) => fillPast(db, agentId, said));
  runtime = await launchRuntime({ data });

  const known = () => number("SELECT count(*) FROM kv WHERE instr(value, 'Zebulon')");
  writeFiles(data, { 'memory/company/key.md': `---\ntitle: Spare key\n---\n${said}.\n` });
  const forgetting = runtime.call('knowledge.forget', { id: 'company:key.md', confirm: true }).catch(() => 'killed');
  await until(() => number("SELECT count(*) FROM kv WHERE ns = 'memory.forgetting'") > 0);
  await runtime.stop('SIGKILL');
  expect([await forgetting, known()]).toEqual(['killed', 2]);
  runtime = await launchRuntime({ data });
  await expect.poll(known, { timeout: 60_000 }).toBe(0);

  const left = () => number("SELECT count(*) FROM run_items WHERE id LIKE 'step%'");
  const size = () => statSync(databaseFile({ data })).size;
  const workOn = () => runtime.call('messages.send', { conversationId: chatId, body: 'Go on' });
  await runtime.call('settings.update', { lifecycle: { retention: { traceDays: 30 } } });
  await until(() => left() < steps);
  await killAndStart(() => left() > 0);
  await workOn();
  await until(() => left() === 0);
  const full = size();
  const free = () => number('PRAGMA freelist_count');
  const before = free();
  await until(() => free() < before);
  await killAndStart(() => free() > 2000);
  await workOn();
  await expect.poll(free, { timeout: 60_000 }).toBeLessThanOrEqual(2100);
  expect(runtime.withData((db) => db.get('PRAGMA integrity_check'))).toEqual({ integrity_check: 'ok' });
  await expect.poll(size, { timeout: 20_000 }).toBeLessThan(full / 2);
});
