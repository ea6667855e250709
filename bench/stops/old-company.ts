import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { toJson } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import { importSecrets } from '../../runtime/security/secrets/import/import-secrets.ts';
import type { Services } from '../../runtime/services.ts';
import type { Database } from '../../runtime/storage/database.ts';
import { wordings } from '../../runtime/storage/word-copies.ts';
import { addLines, type BigCompany, fillBigCompany } from '../big-company.ts';
import { writeNotes } from '../many-notes.ts';

export const secretCount = 1750;
const journalSize = { runs: 10_000, itemsOfEach: 20, itemBytes: 1500 };

export interface OldCompany extends BigCompany {
  /** It holds 20,000 lines. */
  longChat: string;
  logFile: string;
}

/** Two years of 200 agents. */
export async function fillOldCompany(services: Services): Promise<OldCompany> {
  const { db, clock, chats, paths, secrets } = services;
  const company = fillBigCompany(db, { agents: 200, chats: 1000, messages: 100_000, tasks: 10_000 }, clock.now());
  fillJournal(db, company.agents, clock.now());
  fillContexts(db, clock.now());
  writeNotes(paths.data, 10_000);
  const values = Array.from(
    { length: secretCount },
    (_, n) => `SERVICE_${n}_TOKEN=tok-${n}-${(n * 7919 + 104_729) ** 3}`,
  );
  await importSecrets(secrets, values.join('\n'), { fileName: '.env', now: clock.now() });
  const longChat = chats.create({ title: 'Everything', agentIds: [company.agents[0]!], createdBy: humanId }).id;
  addLines(db, { id: longChat, agent: company.agents[0]! }, 20_000, clock.now());
  const logFile = join(paths.data, 'workspace', 'server.log');
  writeFileSync(logFile, 'GET /orders/4711 200 12 ms, served from the cache of the second node\n'.repeat(120_000));
  return { ...company, longChat, logFile };
}

/** What the agents did: tool outputs above all. */
export function fillJournal(db: Database, agents: string[], now: number): void {
  const size = { ...journalSize, now };
  const count = 'WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i + 1 < :count)';
  db.tx(() => {
    db.run(
      `${count} INSERT INTO runs (id, agent_id, "trigger", status, started_at, ended_at)
       SELECT 'run_old' || i, json_extract(:agents, '$[' || (i % json_array_length(:agents)) || ']'), 'message', 'done', CAST(:now AS INTEGER) - i * 60000, CAST(:now AS INTEGER) - i * 60000 + 5000 FROM n`,
      { count: size.runs, now: size.now, agents: toJson(agents) },
    );
    db.run(
      `${count} INSERT INTO run_items (id, run_id, seq, kind, name, data, created_at)
       SELECT 'item_old' || i, 'run_old' || (i / CAST(:each AS INTEGER)), i % :each, 'tool_result', 'files.read',
         json_object('callId', 'call_' || i, 'ok', 1, 'output', hex(randomblob(CAST(:bytes AS INTEGER) / 2))), :now FROM n`,
      { count: size.runs * size.itemsOfEach, each: size.itemsOfEach, bytes: size.itemBytes, now: size.now },
    );
  });
}

/** Every step stands in its agent's context, folded long ago. */
function fillContexts(db: Database, now: number): void {
  const steps = `SELECT i.id, i.run_id, r.agent_id, row_number() OVER (PARTITION BY r.agent_id ORDER BY i.rowid) AS place
    FROM run_items i JOIN runs r ON r.id = i.run_id WHERE i.id LIKE 'item_old%'`;
  db.tx(() => {
    db.run(
      `INSERT INTO context_items (agent_id, conversation_id, item_id, kind, run_id, "order", created_at, tokens, bytes, title,
         state, applied, ref)
       SELECT agent_id, 'main', 't' || place, 'tool', run_id, place, :now, 400, 800, 'files.read', 'hidden', 'hidden', 'item:' || id
       FROM (${steps})`,
      { now },
    );
    db.run(
      `INSERT INTO kv (ns, key, value, updated_at)
       SELECT '${wordings}', agent_id || '|main|t' || place, json_object('opens', 'message', 'callItemId', id), :now FROM (${steps})`,
      { now },
    );
  });
}
