import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FakeHost } from '../../fakes/fake-host.ts';
import { resourcesDir } from '../../scripts/folders.ts';
import { desktopOptions } from '../../tests/support/desktop-options.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import { databaseFile } from '../storage/data-paths.ts';
import { startOrRestore } from './start-or-restore.ts';

// For a long run: RUNS=100 FIRST_RUN=1000 npx vitest run --project modules runtime/start/random-spoiled-files
const [count, first] = [Number(process.env.RUNS ?? 1), Number(process.env.FIRST_RUN ?? 1)];

/** What a dying editor, a sync tool or a power cut makes of a file. */
const spoilt = {
  emptied: () => '',
  blank: () => '\n\n',
  zeros: (text: string) => '\0'.repeat(text.length),
  half: (text: string, cut: number) => text.slice(0, cut),
};

async function playCrashes(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <T>(from: readonly T[]) => from[random(from.length)]!;
  const data = tempFolder();
  const options = { ...desktopOptions(new FakeHost({ dataDir: data, resourcesDir })), restore: true };
  let runtime = await startOrRestore(options);
  onTestFinished(() => runtime.shutdown('test'));
  const agentId = runtime.services.agents.list()[0]!.id;
  const files = {
    settings: join(data, 'settings.json'),
    system: join(data, 'agents', agentId, 'SYSTEM.md'),
    apps: join(data, 'connectors', 'mcp.json'),
  };
  const log: string[] = [];
  const made = { name: '', instructions: '', app: '' };
  const look = () => {
    const { settings, agents, apps } = runtime.services;
    return {
      name: settings.get().profile.name,
      instructions: agents.instructions(agentId).forOwnerAlone(),
      app: apps.connectors()[0]?.name ?? '',
    };
  };

  const make = (step: number) => {
    const { settings, agents } = runtime.services;
    Object.assign(made, { name: `Ada ${step}`, instructions: `Rule ${step}.`, app: `App ${step}` });
    settings.update({ profile: { name: made.name } });
    agents.update(agentId, { instructions: made.instructions });
    mkdirSync(join(data, 'connectors'), { recursive: true });
    writeFileSync(files.apps, JSON.stringify({ mcpServers: { [made.app]: { url: 'http://127.0.0.1:1/' } } }));
    look();
  };
  make(0);
  for (let step = 1; step <= 6; step++) {
    if (random(2)) make(step);
    const [name, how] = [pick(Object.keys(files) as (keyof typeof files)[]), pick(Object.keys(spoilt))];
    const spoil = () => {
      const text = readFileSync(files[name], 'utf8');
      // Half of a text is a text.
      const kind = name === 'system' && how === 'half' ? 'emptied' : (how as keyof typeof spoilt);
      writeFileSync(files[name], spoilt[kind](text, 1 + random(text.length - 3)));
    };
    const losesData = random(4) === 0;
    if (losesData) await runtime.network.extras.portability.backup();
    const runs = random(2) === 0;
    log.push(`${how} ${name}${runs ? ' while it runs' : ''}${losesData ? ', then the data file' : ''}`);
    if (runs) spoil();
    if (runs) expect(look(), log.join('\n')).toEqual(made);
    await runtime.shutdown('crash');
    if (!runs) spoil();
    if (losesData) {
      for (const ending of ['', '-wal', '-shm']) rmSync(databaseFile({ data }) + ending, { force: true });
      if (random(2)) writeFileSync(databaseFile({ data }), '');
    }
    runtime = await startOrRestore(options);
    expect(look(), `seed ${seed}:\n${log.join('\n')}`).toEqual(made);
  }
}

test(
  'whatever a crash makes of a file, what the person made is there at the next start',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playCrashes(seed);
  },
  timeForRuns(count),
);
