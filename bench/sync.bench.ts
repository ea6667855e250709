import { humanId } from '../common/ids.ts';
import type { SyncUnitWire } from '../common/records/sync-unit.ts';
import { nextRound } from '../machine/next-round.ts';
import type { Services } from '../runtime/services.ts';
import type { Database } from '../runtime/storage/database.ts';
import { syncKinds } from '../runtime/sync/kinds/sync-kinds.ts';
import { markChanges } from '../runtime/sync/records/mark-shared-changes.ts';
import { SyncRecords } from '../runtime/sync/records/sync-records.ts';
import type { SyncPeer } from '../runtime/sync/sync-peer.ts';
import { testDevice } from '../tests/support/numbered-pc.ts';
import { lineRows } from './bare-writes.ts';
import { medianTime, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const lines = 100_000;
const linesInCall = 500;
const body = (n: number) => `Please check the Übersicht for the launch and send the update today, note ${n}`;

export function run(): Promise<void> {
  return withFolder((data) =>
    withServices(data, async (services) => {
      await marking(services);
      const { records, office } = linkedWithOffice(services);
      await takingIn(services, records, office);
      await stampingMany(services, records);
    }),
  );
}

/** Every change of a shared record leaves a mark, whether the company has other devices or not. */
async function marking({ chats, db, clock }: Services): Promise<void> {
  const { id } = chats.create({ agentIds: [], createdBy: humanId });
  const line = chats.send({ conversationId: id, authorId: humanId, body: body(0) });
  const works = {
    'chats.send, 500 lines': () => chats.send({ conversationId: id, authorId: humanId, body: body(1) }),
    'an answer that grows, 500 writes': (n: number) =>
      db.run('UPDATE messages SET body = ? WHERE id = ?', [body(n), line.id]),
  };
  for (const [label, work] of Object.entries(works)) {
    const round = () => medianTime(11, () => Array.from({ length: 500 }, (_, n) => work(n)));
    await round();
    const marked = await round();
    dropTriggers(db);
    const unmarked = await round();
    markChanges(db, () => clock.now());
    report('ms', { label, value: marked }, { label: 'without marks', value: unmarked });
  }
}

function dropTriggers(db: Database): void {
  const triggers = db.all("SELECT name FROM sqlite_temp_schema WHERE type = 'trigger' AND name GLOB 'sync_*'");
  for (const { name } of triggers) db.exec(`DROP TRIGGER temp."${name}"`);
}

function linkedWithOffice(services: Services): { records: SyncRecords; office: SyncPeer } {
  const { sync, pcs } = services;
  pcs.store.upsert(testDevice('office', { pairedAt: 1 }));
  const records = new SyncRecords(services, syncKinds(services));
  sync.records = records;
  sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
  records.attach();
  const office = records.peer('office') as SyncPeer;
  records.agree(office);
  return { records, office };
}

async function takingIn(services: Services, records: SyncRecords, office: SyncPeer): Promise<void> {
  const [chat, bare] = [1, 2].map(() => services.chats.create({ agentIds: [], createdBy: humanId }).id) as [
    string,
    string,
  ];
  await records.stamped();
  const units = Array.from({ length: lines }, (_, n) => unitOf(chat, n + 1, office));
  const watch = watchGaps();
  const value = await timeOf(async () => {
    for (let from = 0; from < lines; from += linesInCall) {
      await records.apply({ units: units.slice(from, from + linesInCall) }, office);
      await nextRound();
    }
  });
  const longest = watch();
  const inserts = await timeOf(() =>
    services.db.tx(() => {
      for (let n = 1; n <= lines; n++) lineRows.writeLine(services.db, bare, n, body(n));
    }),
  );
  report('ms', { label: 'take in 100,000 lines', value }, { label: 'bare inserts', value: inserts });
  report('ms', { label: 'the longest wait meanwhile', value: longest }, { label: 'the aim', value: 100 });
}

function unitOf(chat: string, n: number, { user, device }: SyncPeer): SyncUnitWire {
  const id = `line${n}`;
  const row = { author_id: humanId, author_kind: 'human', kind: 'text', state: 'final', priority: 'normal' };
  const lists = { attachments: '[]', mentions: '[]', meta: '{}', silent: 0 };
  const none = { reply_to: null, run_id: null, task_id: null, edited_at: null };
  const s = { id, conversation_id: chat, body: body(n), created_at: n, ...row, ...lists, ...none };
  return { k: 'messages', id, v: `${user}.${device}.${n}`, at: n, s };
}

/** What another part of the company wrote at once, such as an import. */
async function stampingMany({ db }: Services, records: SyncRecords): Promise<void> {
  const write = await timeOf(() => db.run("UPDATE messages SET body = body || '!' WHERE id GLOB 'line*'"));
  const watch = watchGaps();
  const value = await timeOf(() => records.settleMany());
  report('ms', { label: 'stamp 100,000 changed lines', value }, { label: 'changing them', value: write });
  report('ms', { label: 'the longest wait meanwhile', value: watch() }, { label: 'the aim', value: 100 });
}

/** Gives the longest time in which nothing else could run. */
function watchGaps(): () => number {
  let [last, longest] = [performance.now(), 0];
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(look, 1);
  return () => {
    look();
    clearInterval(timer);
    return longest;
  };
}
