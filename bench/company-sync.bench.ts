import { cpSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { databaseFile } from '../runtime/storage/data-paths.ts';
import { Database } from '../runtime/storage/database.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report, timeOf } from './measure.ts';
import { fillJournal } from './stops/old-company.ts';
import { aim, join, timeWithWaits, until, withPc } from './two-pcs.ts';
import { withFolder } from './with-runtime.ts';

const lines = 30;
const agents = 20;

/**
 * Two PCs of one person: a new one is filled from an old company, then both are worked on. And the other way round: the old
 * one joins the company of the new one, and all its ids change.
 */
export async function run(): Promise<void> {
  await withFolder((folder) =>
    withPc(`${folder}/home`, 0, async () => {
      // It sets its company up at the first start.
    }).then(async () => {
      const db = new Database(databaseFile({ data: `${folder}/home` }));
      const begun = performance.now();
      const { chats, agents: ids } = fillBigCompany(db, { agents, chats: 1000, messages: 100_000, tasks: 10_000 });
      const bare = performance.now() - begun;
      db.close();
      cpSync(`${folder}/home`, `${folder}/old`, { recursive: true });
      await withPc(`${folder}/home`, 0, (home) =>
        withPc(`${folder}/laptop`, 1, async (laptop) => {
          await firstSync(home, laptop, bare);
          await lineByLine(home, laptop, String(chats[1]));
        }),
      );
      const old = new Database(databaseFile({ data: `${folder}/old` }));
      fillJournal(old, ids, Date.now());
      old.close();
      await withPc(`${folder}/new`, 0, (home) => withPc(`${folder}/old`, 1, (pc) => joinWithHistory(home, pc)));
    }),
  );
}

/** `bare`: how long the same rows took without anything around them. */
async function firstSync(home: RuntimeProcess, laptop: RuntimeProcess, bare: number): Promise<void> {
  await join(home, laptop);
  const { value, reportWaits } = await timeWithWaits([home, laptop], () => until(() => isLinkedUp(home)));
  report('ms', { label: 'fill a new PC with 110,000 records', value }, { label: 'bare inserts', value: bare });
  reportWaits();
}

async function joinWithHistory(home: RuntimeProcess, old: RuntimeProcess): Promise<void> {
  const isJoined = () => old.log().some(({ msg }) => msg === 'joined a company');
  const { reportWaits } = await timeWithWaits([home, old], async () => {
    await join(home, old);
    await until(isJoined);
    // What the agents did still follows.
    await sleep(5000);
  });
  reportWaits(['the company that an old PC joins', 'that old PC']);
}

/** By its log: another connection to the data file would hold up the one that is measured. */
const isLinkedUp = (pc: RuntimeProcess) => pc.log().some(({ msg }) => msg === 'linked device caught up');

async function lineByLine(home: RuntimeProcess, laptop: RuntimeProcess, conversationId: string): Promise<void> {
  const times: number[] = [];
  const page = await laptop.connect();
  await page.subscribe(`chat:${conversationId}`);
  for (let n = 0; n < lines; n++) {
    const body = `line ${n}`;
    times.push(
      await timeOf(async () => {
        await home.call('messages.send', { conversationId, body });
        await until(() => page.heard<{ body: string }>('message.created').some((line) => line.body === body));
      }),
    );
    await sleep(n * 7);
  }
  for (const percent of [50, 100])
    report('ms', { label: `a line on the other PC, ${percent} of 100`, value: percentile(times, percent) }, aim(500));
}
