// The person and an agent work on the same files: whatever goes was shown in the question, or the agent knew it.
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';

const plays = Number(process.env.RUNS ?? 25);
const steps = 8;

test(
  'nothing goes that neither the question showed nor the agent had read',
  async () => {
    const { services, mara } = await testCompany();
    services.settings.update({ security: { mode: 'secure' } });
    const counts = { done: 0, refused: 0 };
    for (let play = 0; play < plays; play++) {
      const number = randomNumbers(play);
      const pick = <One>(from: readonly One[]) => from[number(from.length)]!;
      const chance = (percent: number) => number(100) < percent;
      const home = tempFolder();
      const call = toolsOf(services, mara);
      const known = new Set<string>();
      let texts = 0;
      const folders = ['a', 'b'].map((name) => join(home, name));
      for (const folder of folders) mkdirSync(folder);
      const place = () => join(pick(folders), pick(['one.txt', 'two.txt', 'three.txt']));
      const person = () => {
        const [from, to] = [place(), place()];
        for (const folder of folders) mkdirSync(folder, { recursive: true });
        if (chance(60)) writeFileSync(from, `Person ${++texts}`);
        else if (existsSync(from) && chance(50)) renameSync(from, to);
        else rmSync(from, { force: true });
      };
      /** Each file with what it holds. */
      const standing = () =>
        folders.flatMap((folder) =>
          existsSync(folder)
            ? readdirSync(folder).map(
                (name) => `${join(folder, name)}\n${readFileSync(join(folder, name), 'utf8').trim()}`,
              )
            : [],
        );
      const textOf = (one: string) => one.replace(/^.*\n/, '');
      for (let step = 0; step < 4; step++) person();
      for (let step = 0; step < steps; step++) {
        const [path, other] = [place(), place()];
        const content = `Agent ${++texts}`;
        const [name, args] = pick<[string, object]>([
          ['files.read', { path }],
          ['files.write', { path, content }],
          ['files.delete', { path }],
          ['files.delete', { path: pick(folders) }],
          ['shell.exec', { command: `mv ${path} ${other}` }],
          ['shell.exec', { command: `rm -r ${pick(folders)}` }],
          ['shell.exec', { command: `cat ${path} | tr a a > ${other}` }],
        ]);
        let isDone = false;
        const run = () => {
          isDone = false;
          return call(name, { ...args }).finally(() => {
            isDone = true;
          });
        };
        const question = async () => {
          const requests = () => services.security.requests();
          await expect.poll(() => isDone || requests().length > 0, { interval: 1 }).toBe(true);
          return requests()[0]?.id;
        };
        let answer = run();
        let asked = await question();
        let shown = standing();
        if (asked && chance(30)) {
          services.security.endWaits(call.turn.runId);
          await answer;
          if (chance(50)) person();
          services.security.answer(asked, 'once');
          if (chance(50)) person();
          const now = standing();
          answer = run();
          asked = await question();
          if (asked) shown = now;
        }
        if (asked && chance(70)) person();
        const there = standing();
        if (asked) services.security.answer(asked, 'once');
        const { isError, text } = await answer;
        counts[isError ? 'refused' : 'done']++;
        const left = new Set(standing().map(textOf));
        const gone = there.filter((one) => !left.has(textOf(one)) && !known.has(textOf(one)) && !shown.includes(one));
        expect(gone, `play ${play}, step ${step}: ${name} ${JSON.stringify(args)}: ${text}`).toEqual([]);
        if (name === 'files.read' && !isError) known.add(text.trim());
        if (name === 'files.write' && !isError) known.add(content);
      }
    }
    expect(Math.min(counts.done, counts.refused)).toBeGreaterThan(plays);
  },
  timeForRuns(plays),
);
