import { humanId } from '../common/ids.ts';
import type { Services } from '../runtime/services.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { allRows, type BareWrite, lineRows } from './bare-writes.ts';
import { type BigCompany, fillBigCompany } from './big-company.ts';
import { medianTime, percentile, report, timeOf } from './measure.ts';
import { withFolder, withRuntime } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const rounds = 11;
const linesPerRound = 500;
const linesInFlight = 32;
const body = (n: number) => `Please check the Übersicht for the launch and send the update today, note ${n}`;

export async function run(): Promise<void> {
  await withFolder((data) =>
    withServices(data, async (services) => {
      const company = fillBigCompany(services.db, undefined, services.clock.now());
      await listing(services);
      await searching(services, company);
      await posting(services, company);
    }),
  );
  await withFolder((data) =>
    withServices(data, (services) => withRuntime((runtime) => overTheSocket(services, runtime))),
  );
}

async function listing(services: Services): Promise<void> {
  services.db.exec('UPDATE members SET read_seq = max(0, read_seq - 10)');
  const sql = `SELECT * FROM conversations c JOIN members ON members.conversation_id = c.id
    LEFT JOIN messages m ON m.conversation_id = c.id AND m.seq = c.last_seq`;
  report(
    'ms',
    {
      label: 'list 1,000 chats with last lines and unread counts',
      value: await medianTime(15, () => services.chats.list()),
    },
    { label: 'reading the rows', value: await medianTime(15, () => services.db.all(sql)) },
  );
}

/** A line is written before every search, so no search finds the index at rest. */
async function searching(services: Services, { chats }: BigCompany): Promise<void> {
  const whileWriting = (search: () => unknown) =>
    medianTime(15, (n) => {
      services.chats.send({ conversationId: chats[0]!, authorId: humanId, body: body(n) });
      search();
    });
  const scan = () =>
    services.db.all(`SELECT id FROM messages WHERE body LIKE '%ref77777%' ORDER BY created_at DESC LIMIT 20`);
  const baseline = { label: 'one LIKE scan', value: await whileWriting(scan) };
  for (const [what, query] of [
    ['a rare word', 'ref77777'],
    ['two words of every sixth line', 'uebersicht Größe'],
  ] as const) {
    const value = await whileWriting(() => services.chats.search(query));
    report('ms', { label: `search 100,000 lines for ${what}`, value }, baseline);
  }
}

async function posting(services: Services, { agents }: BigCompany): Promise<void> {
  const [lead, ...reports] = agents.slice(0, 19) as [string, ...string[]];
  const post = (label: string) => {
    const conversationId = services.chats.create({
      title: 'All hands',
      agentIds: [lead, ...reports],
      createdBy: humanId,
    }).id;
    return besideBareWrites(services, `post to 20 members, ${label}`, [lineRows], (numbers) => {
      for (const n of numbers)
        services.chats.send({ conversationId, authorId: humanId, body: body(n), clientId: `c${n}` });
    });
  };
  await post('waking all 19 agents');
  for (const id of reports) services.agents.update(id, { managerId: lead });
  await post('waking their manager');
}

async function overTheSocket(services: Services, runtime: RuntimeProcess): Promise<void> {
  const client = await runtime.connect();
  const [chat] = await client.call('chats.list');
  // The agent's answers are not what is measured.
  const agentId = chat!.members.find(({ kind }) => kind === 'agent')!.memberId;
  await client.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  await besideBareWrites(services, 'messages.send over a WebSocket', [lineRows, allRows], (numbers) => {
    const left = numbers.values();
    const sender = async () => {
      for (const n of left)
        await client.call('messages.send', { conversationId: chat!.id, body: body(n), clientId: `c${n}` });
    };
    return Promise.all(Array.from({ length: linesInFlight }, sender));
  });
}

/** All write in turns, so that a slow moment of the disk hits them alike. */
async function besideBareWrites(
  services: Services,
  label: string,
  baselines: BareWrite[],
  write: (numbers: number[]) => unknown,
): Promise<void> {
  const ours: number[] = [];
  const bare = baselines.map((baseline) => ({
    ...baseline,
    chatId: services.chats.create({ agentIds: [], createdBy: humanId }).id,
    times: [] as number[],
  }));
  for (let round = 0; round < rounds; round++) {
    const numbers = Array.from({ length: linesPerRound }, (_, n) => round * linesPerRound + n + 1);
    ours.push(await timeOf(() => write(numbers)));
    for (const { chatId, times, writeLine } of bare)
      times.push(
        await timeOf(() => numbers.map((n) => services.db.tx(() => writeLine(services.db, chatId, n, body(n))))),
      );
  }
  const rate = (times: number[]) => (linesPerRound * 1000) / percentile(times, 50);
  for (const baseline of bare)
    report('lines/s', { label, value: rate(ours) }, { label: baseline.label, value: rate(baseline.times) });
}
