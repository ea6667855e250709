// A process that finishes what its forerunner left, adds a reminder and a message, and is killed just before its
// n-th write while it fires, claims, releases and finishes them. With n beyond its last write it ends by itself.

import { buildServices } from '../../runtime/start/build-services.ts';
import { ensureDataFolders, makeDataPaths } from '../../runtime/storage/data-paths.ts';
import { HeadlessHost } from '../../runtime/storage/host/headless-host.ts';
import { emptyMachine } from '../support/empty-machine.ts';
import { memoryLog } from '../support/memory-log.ts';

const [data = '', resources = '', fatalWrite = ''] = process.argv.slice(2);
const log = memoryLog();
const { services } = await buildServices({
  host: new HeadlessHost({ dataDir: data, resourcesDir: resources, version: '1.0.0' }),
  outside: emptyMachine(`${data}/home`),
  paths: ensureDataFolders(makeDataPaths({ data, resources, workspace: `${data}/workspace` })),
  log,
  version: '1.0.0',
  fakeEngine: true,
  launchToken: 'otl_launch-token',
});
const { db, agents, chats, wakes, scheduler } = services;
const agentId = (agents.list()[0] ?? agents.create({ name: 'Ada', createdBy: 'human' })).id;
const conversationId = chats.create({ title: fatalWrite, agentIds: [agentId], createdBy: 'human' }).id;

// Folding and client ids would hide a second try, so every try is written down.
db.exec('CREATE TABLE IF NOT EXISTS seen (what TEXT, life TEXT)');
const see = (what: string, life = '') => db.run('INSERT INTO seen VALUES (?, ?)', [what, life]);
const lifeOf = (note = '') => note.split(': ').at(-1);
const [wake, send, run] = [wakes.wake.bind(wakes), chats.send.bind(chats), db.run.bind(db)];
wakes.wake = (request) => {
  see('queued', lifeOf(request.note));
  wake(request);
};
chats.send = (line) => {
  if (line.meta?.via === 'schedule') see('sent', line.body);
  return send(line);
};

const claim = () => wakes.claim(agentId).map(({ id }) => id);
function finishTurn(): void {
  const claimed = wakes.claim(agentId);
  db.tx(() => {
    for (const { note } of claimed) see('finished', lifeOf(note));
    wakes.done(claimed.map(({ id }) => id));
  });
}

wakes.reconcile();
scheduler.tick('manual');
finishTurn();
for (const kind of ['reminder', 'message'] as const) {
  scheduler.create({ kind, ownerId: agentId, conversationId, title: fatalWrite, spec: { at: Date.now() } });
}

let writes = 0;
db.run = (sql, params) => {
  if (++writes === Number(fatalWrite)) process.kill(process.pid, 'SIGKILL');
  return run(sql, params);
};
scheduler.tick('manual');
wakes.release(claim(), 'failed');
claim();
wakes.reconcile();
finishTurn();
process.stderr.write(log.problems().join('\n'));
process.exit(0);
