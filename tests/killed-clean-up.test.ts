import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { dayMs } from '../common/time/durations.ts';
import { databaseFile } from '../runtime/storage/data-paths.ts';
import { Database } from '../runtime/storage/database.ts';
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
  const number = (db: Database, sql: string) => Number(Object.values(db.get(sql) ?? {})[0]);
  const looked = (look: (db: Database) => number) => runtime.withData(look);
  /** The runtime stands still while it is looked at, or a fast disk would be through before the kill. */
  const killOnce = async (isHalfDone: (db: Database) => boolean) => {
    const db = new Database(databaseFile({ data }), { readonly: true });
    for (runtime.child.kill('SIGSTOP'); !isHalfDone(db); runtime.child.kill('SIGSTOP')) {
      runtime.child.kill('SIGCONT');
      await sleep(5);
    }
    db.close();
    await runtime.stop('SIGKILL');
  };
  await runtime.stop();
  runtime.withData((db) => fillPast(db, agentId, said));
  runtime = await launchRuntime({ data });

  const known = (db: Database) => number(db, "SELECT count(*) FROM kv WHERE instr(value, 'Zebulon')");
  writeFiles(data, { 'memory/company/key.md': `---\ntitle: Spare key\n---\n${said}.\n` });
  const forgetting = runtime.call('knowledge.forget', { id: 'company:key.md', confirm: true }).catch(() => 'killed');
  await killOnce((db) => number(db, "SELECT count(*) FROM kv WHERE ns = 'memory.forgetting'") > 0);
  expect([await forgetting, looked(known)]).toEqual(['killed', 2]);
  runtime = await launchRuntime({ data });
  await expect.poll(() => looked(known), { timeout: 60_000 }).toBe(0);

  const left = (db: Database) => number(db, "SELECT count(*) FROM run_items WHERE id LIKE 'step%'");
  const size = () => statSync(databaseFile({ data })).size;
  const workOn = () => runtime.call('messages.send', { conversationId: chatId, body: 'Go on' });
  await runtime.call('settings.update', { lifecycle: { retention: { traceDays: 30 } } });
  await killOnce((db) => left(db) < steps);
  expect(looked(left)).toBeGreaterThan(0);
  runtime = await launchRuntime({ data });
  await workOn();
  const free = (db: Database) => number(db, 'PRAGMA freelist_count');
  let [full, most] = [0, 0];
  await killOnce((db) => {
    if (left(db) > 0) return false;
    full ||= size();
    most = Math.max(most, free(db));
    return free(db) < most;
  });
  expect(looked(free)).toBeGreaterThan(2000);
  runtime = await launchRuntime({ data });
  await workOn();
  await expect.poll(() => looked(free), { timeout: 60_000 }).toBeLessThanOrEqual(2100);
  expect(runtime.withData((db) => db.get('PRAGMA integrity_check'))).toEqual({ integrity_check: 'ok' });
  await expect.poll(size, { timeout: 20_000 }).toBeLessThan(full / 2);
});
